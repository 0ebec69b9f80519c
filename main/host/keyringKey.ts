import { randomBytes } from 'node:crypto'
import { Entry } from '@napi-rs/keyring'

// Runs as a process of its own and prints the key of the account that it is given.
// A session bus that does not answer holds whoever asks it, and only a process can be ended then.

const [account = ''] = process.argv.slice(2)
try {
  // Linux's other store, the kernel's, forgets everything at the next boot.
  const entry = new Entry('zidezarezi', account, { linux: { store: 'secret-service' } })
  let key = entry.getPassword()
  if (!key) {
    key = randomBytes(32).toString('base64')
    entry.setPassword(key)
  }
  process.stdout.write(key)
}
catch (error) {
  process.stderr.write((error as Error).message)
  process.exitCode = 1
}
