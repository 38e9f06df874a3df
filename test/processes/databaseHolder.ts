import Database from 'better-sqlite3-multiple-ciphers'

/** A process that holds the write lock of a database file until its starter disconnects or is gone. */
const conn = new Database(process.argv[2]!)
conn.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')
process.on('disconnect', () => {
  // A connection that nobody needs any more is collected, and lets go of the file.
  conn.close()
  process.exit()
})
process.send?.('held')
