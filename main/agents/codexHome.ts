import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where Codex keeps what it knows. */
export const inCodexHome = (...path: string[]): string => join(process.env.CODEX_HOME || join(homedir(), '.codex'), ...path)
