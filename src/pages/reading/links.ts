import type { MailLink } from './frame/MailFrame.vue'

/** The one way out of a mail, whatever opened the link. The main process lets only web and mail addresses through. */
export async function openMailLink({ href }: MailLink): Promise<void> {
  await window.windowAPI.openUrlInSystemBrowser(href)
}
