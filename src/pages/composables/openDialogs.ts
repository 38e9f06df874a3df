import { shallowReactive } from 'vue'

/** Those of the page, the topmost last. What stands beside that one takes no clicks and is not read out. */
export const openDialogs = shallowReactive(new Set<HTMLDialogElement>())
