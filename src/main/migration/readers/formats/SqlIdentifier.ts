/** For a table or column name found in another program's database: names cannot be bound as parameters. */
export function quoteSqlIdentifier(name: string): string {
  if (name === '') throw new Error('SQL identifier must not be empty')
  // SQLite would stop reading there, with the quotes still open.
  if (name.includes('\0')) throw new Error('SQL identifier must not contain a NUL character')
  return `"${name.replaceAll('"', '""')}"`
}
