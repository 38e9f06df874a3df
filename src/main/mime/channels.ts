/**
 * Types one request, whose answers differ by `ok` and then by `alreadyExpanded`, and one event
 * carrying a list of pids.
 */
export type TnefExpandAnswer =
  | { ok: true; alreadyExpanded: true }
  | { ok: true; bodyReplaced: boolean; attachmentCount: number }
  | { ok: false; error: string }

export interface MimeRequests {
  /** Unpacks the winmail.dat of a stored mail. */
  'tnef:expand-mail': (request: { mailPid: number }) => TnefExpandAnswer
}

export interface MimeEvents {
  'mail-attachments-changed': (change: { pids: number[] }) => void
}
