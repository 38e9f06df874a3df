import { computed, reactive, ref, type WritableComputedRef } from 'vue'
import { desktopSettings } from '#main/desktop/settings.ts'
import { setting } from '#main/foundation/settings.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { type Answers, proposedAnswers } from '#pages/firstRun/answers.ts'

/** What the first run asked, bound to the settings that hold it, so that its questions serve here too. */
export function savedAnswers(): Answers {
  const { emailList, sound, mail, compose, contacts, ...others } = proposedAnswers()
  return reactive({
    ...others,
    emailList: group('mailList', emailList),
    sound: group('sound', sound),
    mail: group('mail', mail),
    compose: group('compose', compose),
    contacts: group('contacts', contacts),
    defaultMailApp: defaultMailApp(),
  })
}

function group<T extends object>(key: string, defaults: T): T {
  const settings = Object.entries(defaults).map(([name, value]) => [
    name,
    useSetting(setting(`${key}.${name}`, value)),
  ])
  return reactive(Object.fromEntries(settings))
}

/** The system knows best, since other programs can take the links over. */
function defaultMailApp(): WritableComputedRef<boolean> {
  const choice = useSetting(desktopSettings.defaultMailClient)
  const isDefault = ref(choice.value)
  void window.channelAPI.invoke('app:is-default-mail-client').then(answer => {
    isDefault.value = answer
    // On Linux, the next start would take the links back from the program that the user has chosen since.
    if (!answer && choice.value && window.channelAPI.platform === 'linux') choice.value = false
  })
  return computed({
    get: () => isDefault.value,
    set(wanted) {
      isDefault.value = wanted
      choice.value = wanted
      void window.channelAPI.invoke('app:set-default-mail-client', wanted).then(isDone => {
        if (!isDone) isDefault.value = !wanted
      })
    },
  })
}
