import { stat } from 'node:fs'

// Node reads files and looks up names in four threads for all parts of the program: four files of a network drive
// that does not answer would stop everything. The first question starts the threads, so this has to come before it.
process.env.UV_THREADPOOL_SIZE = '64'
stat(import.meta.dirname, () => {})
// What we start has its own.
delete process.env.UV_THREADPOOL_SIZE
