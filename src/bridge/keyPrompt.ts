/** Runs in the window that asks for the database key, and gives its page these two calls only. */
import { expose, invoke } from '#platform/page/bridgeRuntime.ts'

expose('dbkeyAPI', {
  submit: (key: string) => invoke('dbkey-prompt:submit', key),
  cancel: () => invoke('dbkey-prompt:cancel'),
})
