import { enableCompileCache } from 'node:module'
import { join } from 'node:path'

// Keeps the compiled code: reading the TypeScript anew takes each thread 100 ms and 10 MB. Nobody else may write to this folder.
enableCompileCache(join(import.meta.dirname, '../../node_modules/.cache/node'))
await import('./serveThread.ts')
