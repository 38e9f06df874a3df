/** The `dsn_status` of an answer that nobody wrote, such as an absence notice. */
export const AUTOMATIC_ANSWER = 'auto-replied'
