/*
 * Builds pgpAPI, the bridge functions for OpenPGP keys, keyservers and, in a nested group,
 * Autocrypt peers. Channels that take an object with a single field get a small wrapper, so that
 * the page can pass the bare value. The other members are bound requests and subscriptions.
 */
import type { Calls } from '../../calls.ts'

export function openpgpBridge({ request, subscription }: Calls) {
  // Adapts a sender that takes { id } to a function that takes the number: deleteKey(4) sends {
  // id: 4 }. The answer's type is carried through, so each wrapped method keeps its own.
  const byId =
    <Answer>(send: (request: { id: number }) => Answer) =>
    (id: number) =>
      send({ id })
  const importKeyFromAttachment = request('pgp:import-key-from-attachment')
  const getPublicKeys = request('pgp:get-public-keys')
  const listPeers = request('autocrypt:list-peers')
  return {
    pgpAPI: {
      listKeys: request('pgp:list-keys'),
      generateKey: request('pgp:generate-key'),
      importKey: request('pgp:import-key'),
      // Takes the id of an attachment and not of a key, which is why byId does not fit: the field
      // sent is attachmentId.
      importKeyFromAttachment: (attachmentId: number) => importKeyFromAttachment({ attachmentId }),
      deleteKey: byId(request('pgp:delete-key')),
      setPrimary: byId(request('pgp:set-primary')),
      keepConfirmedKey: byId(request('pgp:keep-confirmed-key')),
      revalidateKey: byId(request('pgp:revalidate-key')),
      // The list is sent as it is, an empty one included.
      getPublicKeys: (emails: string[]) => getPublicKeys({ emails }),
      ownEncryptionKey: request('pgp:own-encryption-key'),
      recipientKeys: request('pgp:recipient-keys'),
      exportKeyToFile: request('pgp:export-to-file'),
      exportAllKeys: request('pgp:export-all'),
      setTrustStatus: request('pgp:set-trust-status'),
      storePassphrase: request('pgp:store-passphrase'),
      searchKeyserver: request('pgp:search-keyserver'),
      refreshKeyFromKeyserver: request('pgp:refresh-key-from-keyserver'),
      onAutoImportedKey: subscription('pgp-auto-imported-key'),
      onSignatureVerdictsStale: subscription('pgp-signature-verdicts-stale'),
      autocrypt: {
        getPeerState: request('autocrypt:get-peer-state'),
        getEncryptionRecommendation: request('autocrypt:get-encryption-recommendation'),
        // Null and undefined both become an empty object, so the channel receives an object even
        // when the page sets no filter. The type is read off the bound sender and follows it when
        // the channel changes.
        listPeers: (filter?: Parameters<typeof listPeers>[0] | null) => listPeers(filter ?? {}),
        deletePeer: byId(request('autocrypt:delete-peer')),
        setPreferEncrypt: request('autocrypt:set-prefer-encrypt'),
      },
    },
  }
}
