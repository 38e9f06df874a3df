import type { FetchQueryObject } from 'imapflow'

/** What a list row needs; no part of the message itself. */
export function buildMetadataFetchOptions(): FetchQueryObject {
  return {
    uid: true,
    envelope: true,
    flags: true,
    labels: true,
    internalDate: true,
    bodyStructure: true,
    threadId: true,
    size: true,
  }
}

export function buildWholeMessageFetchOptions(): FetchQueryObject {
  return { ...buildMetadataFetchOptions(), source: true }
}

/** Names no body parts: they differ from mail to mail, and Gmail fails a FETCH that names a missing one. */
export function buildSelectiveFetchOptions(): FetchQueryObject {
  return { ...buildMetadataFetchOptions(), headers: true }
}
