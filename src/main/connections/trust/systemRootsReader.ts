import { getCACertificates } from 'node:tls'

// Runs in a worker: the first read of the operating system's trust store takes up to a fifth of a second and serves
// the whole process.

getCACertificates('system')
