/*
 * Writes numbered rows of an import file to the contact store and tallies what became of them.
 * Each row is mapped to fields, its address is checked, and one of its addresses is chosen as the
 * contact's main one; then the contact is created, updated or brought back from deletion. A writer
 * remembers the addresses and names of earlier rows across batches, so one writer must serve the
 * whole import, with rows in file order. Newly blocked addresses are collected per batch and
 * passed on after its transactions.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { foldCase } from '#main/foundation/foldCase.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { blockedAddressesOf, propagateIfBlockChanged } from '../blocking.ts'
import type { TypedEmail } from '../channels.ts'
import { coerceEmailType, normalizeEmail } from '../shared/contactInput.ts'
import { refusalOfAddress } from '../shared/importedAddress.ts'
import { mergeContactLinks } from '../shared/links.ts'
import { createContact, getContactByEmail, noteUsersOwn } from '../store/ContactDAO.ts'
import { addressesOf } from '../store/contactAddresses.ts'
import type { ImportResult, Mapping, SkippedRow, SourceRow } from './channels.ts'
import { applyMapping, type CanonicalRow } from './headerMapping.ts'

/**
 * Spelled as in the file, because cells are looked up by their exact header; earlier entries win.
 */
const NAME_COLUMNS = ['name', 'Name', 'fn', 'FN', 'displayName', 'Display Name', 'full_name', 'Full Name']
const EMAIL_COLUMNS = [
  'email',
  'Email',
  'email_address',
  'E-mail Address',
  'Primary Email',
  'Email 1 - Value',
]

export interface NumberedRow {
  /**
   * Counted from 0 over all rows of the file, deselected ones included.
   */
  rowIndex: number
  cells: SourceRow
}

/** Turns the rows of one import into contacts, and keeps its `result`. */
export function createRowWriter(mapping: Mapping) {
  const notes = {
    extraEmailsImported: 0,
    extraEmailsSkipped: 0,
    extraEmailsInvalid: 0,
    droppedPhones: 0,
    photosSkipped: 0,
  }
  // Holds the same `notes` object, so later counts show up in the result without being copied.
  const result: ImportResult = { created: 0, updated: 0, undeleted: 0, skipped: [], notes }
  const seen = new Set<string>()
  /** Of the contacts that the rows so far have become. */
  const nameByAddress = new Map<string, string | null>()

  // Returns an empty list so that writeRow can return the call itself: a skipped row blocks no
  // address.
  function skip({ rowIndex, cells }: NumberedRow, reason: SkippedRow['reason'], detail?: string): string[] {
    result.skipped.push({ rowIndex, reason, ...(detail && { detail }), ...labelFromRow(cells, mapping) })
    return []
  }

  /** The address that the contact is known by. Couples may share one, and two rows are two people. */
  const chooseOwnAddress = (addresses: readonly TypedEmail[], name: string | undefined) =>
    addresses
      .map(({ email }) => email)
      .find(email => !areTwo(nameByAddress.get(email), name) && !isSharedWithOther(email, name))

  /** Returns the addresses that are blocked from now on: a blocked contact may come back or get more. */
  function writeRow(row: NumberedRow): string[] {
    const { primaryEmail, extraEmails, droppedPhones, links, ...fields } = applyMapping(row.cells, mapping)
    notes.droppedPhones += droppedPhones
    const first = normalizeEmail(primaryEmail) ?? ''
    const extras = additionalEmails(first, extraEmails, row.cells)
    const valid = extras.filter(extra => isValidEmail(extra.email))
    const refusal = refusalOfAddress(first, seen)
    // A repeated address is let through for a second person who brings another valid one. If Ann's
    // row held A and Bob's holds A and B, Bob's row goes on, B becomes his main address, and A is
    // offered as a further one.
    const isPartner = valid.length > 0 && areTwo(nameByAddress.get(first), fields.name)
    if (refusal && !(refusal === 'duplicate_in_file' && isPartner)) return skip(row, refusal, first)

    const addresses: TypedEmail[] = [{ email: first, type: 'other' }, ...valid]
    const email = chooseOwnAddress(addresses, fields.name)
    if (!email) return skip(row, 'email_conflict_other_contact', first)
    const others = addresses.filter(address => address.email !== email)
    // Looked up before createContact, since afterwards the address would lead to the contact just
    // written. This earlier state decides between created, updated and undeleted, and shows which
    // addresses were already blocked.
    const owner = getContactByEmail(email, { includeDeleted: true })
    const allLinks = mergeContactLinks(links, parseRowJsonArray(row.cells.links_json))
    const contact = createContact({ ...fields, email, links: allLinks, additional_emails: others })
    if (!contact) return skip(row, 'email_conflict_other_contact', email)

    noteUsersOwn(contact.id, Boolean(fields.name))
    const own = addressesOf(contact)
    for (const address of own) nameByAddress.set(address, contact.name)
    // Counts what the store really kept: an address that createContact did not give to this
    // contact counts as skipped.
    for (const other of others)
      notes[own.includes(other.email) ? 'extraEmailsImported' : 'extraEmailsSkipped']++
    notes.extraEmailsInvalid += extras.length - valid.length
    result[owner?.is_deleted ? 'undeleted' : owner ? 'updated' : 'created']++
    return blockedAddressesOf(contact).filter(address => !blockedAddressesOf(owner).includes(address))
  }

  /** In short transactions. A row that fails is skipped, unless its failure took the whole transaction back. */
  async function writeBatch(rows: NumberedRow[]): Promise<void> {
    const writeOrSkip = (row: NumberedRow) => {
      try {
        return writeRow(row)
      } catch (error) {
        // Once the transaction is gone, the earlier rows of the portion are lost, and going on
        // would write the next ones outside it.
        if (!db.inTransaction) throw error
        return skip(row, 'email_conflict_other_contact', errorMessage(error))
      }
    }
    const write = db.transaction((portion: NumberedRow[]) => portion.flatMap(writeOrSkip))
    await propagateIfBlockChanged([], (await writeInPortions(rows, write)).flat())
  }

  return { result, skip, writeBatch }
}

/**
 * Needs both names: a row or contact without one is never taken for a different person.
 */
function areTwo(name: string | null | undefined, other: string | undefined): boolean {
  return Boolean(name && other) && foldCase(name) !== foldCase(other)
}

/** Somebody here has it as a further address. */
function isSharedWithOther(email: string, name: string | undefined): boolean {
  const owner = getContactByEmail(email)
  // False where the address is the owner's main one, so such a row updates that contact even under
  // another name. `email` must already be in lower case.
  return owner !== null && owner.email.toLowerCase() !== email && areTwo(owner.name, name)
}

/** Those of the mapped columns and of the app's own JSON column, each once. */
function additionalEmails(
  primary: string,
  mapped: CanonicalRow['extraEmails'],
  cells: SourceRow,
): TypedEmail[] {
  const listed = parseRowJsonArray<{ email?: unknown; type?: unknown } | null>(cells.emails_json)
  const found = new Map<string, TypedEmail>()
  for (const entry of [...mapped.map(email => ({ email, type: 'other' })), ...listed]) {
    const email = normalizeEmail(entry?.email)
    // Mapped columns come first, so an address that is also in the JSON column keeps the mapped
    // entry and its type. Invalid ones stay in, for writeRow to count.
    if (email && email !== primary && !found.has(email))
      found.set(email, { email, type: coerceEmailType(entry?.type) })
  }
  return [...found.values()]
}

/** By what the user knows a skipped row, even when its columns are mapped wrongly. */
function labelFromRow(cells: SourceRow, mapping: Mapping): Pick<SkippedRow, 'name' | 'email'> {
  const mapped = applyMapping(cells, mapping)
  const firstOf = (columns: string[]) => columns.map(column => cells[column]).find(Boolean)
  // The well-known columns step in only when the mapping yields neither name nor address; a row
  // with just one of them is labelled with that one alone.
  const [name, email] =
    mapped.name || mapped.primaryEmail
      ? [mapped.name, mapped.primaryEmail]
      : [NAME_COLUMNS, EMAIL_COLUMNS].map(firstOf)
  return { ...(name && { name }), ...(email && { email }) }
}
