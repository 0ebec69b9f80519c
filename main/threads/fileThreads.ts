import { stat } from 'node:fs'

// Node reads files and looks up names in four threads for the whole program: four files of a network drive
// that does not answer would stop everything. The first request, the `stat` below, starts the threads, so
// their number has to be set before it.
process.env.UV_THREADPOOL_SIZE = '64'
stat(import.meta.dirname, () => {})
// Programs that we start do not inherit the number.
delete process.env.UV_THREADPOOL_SIZE
