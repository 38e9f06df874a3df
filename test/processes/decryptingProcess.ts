import { closeForExit } from '#main/app/exit/teardown.ts'
import { importRawMessageToLocalFolder } from '#main/backup/mailImport/LocalMailImport.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { runCryptoFollowUp } from '#main/decryption/cryptoFollowUp.ts'
import { cryptoRequests } from '#main/decryption/cryptoRequests.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { onDecryptionKeyAdded } from '#main/openpgp/decryptionKeys.ts'
import { beginTeardown } from '#main/runtime/exitState.ts'
import { mailFrom, NOBODY, textPart } from '../mail/cryptoMail.ts'
import { until } from '../syncedAccount.ts'
import { startOnProfile } from './startOnProfile.ts'

/**
 * The app with an encrypted mail that takes all memory, and one that does not. Tells its parent what the background pass
 * has made of them, and goes on as the user would. While it reads the first one, it quits or is killed.
 */
const [folder, next, ending] = process.argv.slice(2) as [string, 'open' | 'add a key', 'quit' | 'be killed']

/** Each packet but the last is empty. */
function encrypted(packets: number): Buffer {
  const content = Buffer.concat([
    Buffer.alloc(2 * packets, Buffer.from([0xc1, 0])),
    Buffer.from([0xd2, 1, 1]),
  ])
  const armor = `-----BEGIN PGP MESSAGE-----\r\n\r\n${content.toString('base64').replace(/.{76}/g, '$&\r\n')}\r\n-----END PGP MESSAGE-----`
  return Buffer.from(mailFrom('eve@example.org', textPart(armor), `${packets} packets`))
}

startOnProfile(folder)
const HOSTILE = 2
const tries = db
  .prepare<[], number>(`SELECT total(tries) FROM begun_decryptions WHERE mail_pid = ${HOSTILE}`)
  .pluck()
let before = tries.get()!
void until(() => {
  const now = tries.get()!
  const isReading = now > before
  before = now
  return isReading
}).then(async () => {
  if (ending === 'be killed') process.kill(process.pid, 'SIGKILL')
  beginTeardown()
  await closeForExit('on before-quit')
  process.exit()
})

const states = db.prepare<[], string>('SELECT crypto_content_status FROM mails ORDER BY pid').pluck()
if (states.all().length === 0) {
  const local = ensureLocalMailboxPath(['Old'])
  if (!local.ok) throw new Error('There are no Local Folders')
  for (const packets of [1, 1_000_000])
    await importRawMessageToLocalFolder(encrypted(packets), local.accountId, local.path)
}
await runCryptoFollowUp()
process.send!(states.all())
if (next === 'open') await cryptoRequests['crypto:ensure-mail-content'](NOBODY, { mailPid: HOSTILE })
else onDecryptionKeyAdded()
