/** A contact with one address, as the recipient directory lists it. */
export function directoryContact(name: string, email: string, sentCount: number) {
  return {
    name,
    company: null,
    contact_group: null,
    email_count_from: 0,
    last_email_date: null,
    is_blocked: 0,
    contact_emails_json: JSON.stringify([
      { email, is_primary: 1, sent_count: sentCount, last_sent_at: null },
    ]),
  }
}
