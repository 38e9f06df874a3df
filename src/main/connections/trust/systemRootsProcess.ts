import { getCACertificates } from 'node:tls'

// A process reads the operating system's trust store only once, so a later look needs another one.

process.stdout.write(JSON.stringify(getCACertificates('system')))
