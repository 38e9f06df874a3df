import { guarded } from '#main/foundation/failures.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

/** Tells the windows once the caller's transaction has ended. No fingerprint stands for several certificates. */
export function certificatesChanged(fingerprint: string | null = null): void {
  queueMicrotask(() =>
    guarded('[SMIMECertificateDAO] announcing a certificate change failed:', () =>
      broadcast('smime-certificates-changed', { fingerprint }),
    ),
  )
}
