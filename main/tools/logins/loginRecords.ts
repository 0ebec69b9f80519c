/*
 * Defines how the state of a login is laid out in the secure store: one entry for each record
 * name, under a key made of a common prefix and the server's normalized address. The `flow` record
 * tells whether a login is under way; its helpers write it, check its shape and judge its age.
 */
import type { SecureStore } from '#main/shell/secureStore.ts'
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'

export const ALL_RECORDS = ['client', 'tokens', 'tokens_meta', 'pkce', 'lastAuthUrl', 'ctx', 'discovery', 'flow'] as const
export type RecordName = typeof ALL_RECORDS[number]

/** The record `ctx`: what the server asked for. */
export interface LoginContext { resourceMetadataUrl?: string, scope?: string }
type Flow = { status: 'pending', startedAt: number } | { status: 'incomplete', updatedAt: number }

export type LoginRecords = ReturnType<typeof recordsOf>

/** Logins belong to the server's address. */
export function endpointOf({ url = '' }: McpServerConfig): string {
  if (!URL.canParse(url))
    throw new Error(`"${url}" is no web address`)
  // Normalizing makes spellings of one address share a login: a host in capitals is lowercased,
  // and a missing path becomes `/`. A different path or query still means a separate login.
  return new URL(url).href
}

const LOGINS = 'mcp.oauth:'

export const forgetAllLogins = (secrets: SecureStore): Promise<void> => secrets.delBelow(LOGINS)

/** What is kept of the login to a server. */
export function recordsOf(secrets: SecureStore, endpoint: string) {
  const keyOf = (name: RecordName) => `${LOGINS}${endpoint}:${name}`
  const get = (name: RecordName) => secrets.get(keyOf(name))
  return {
    get,
    async read<T>(name: RecordName): Promise<T | undefined> {
      try {
        // A missing record and one that is not JSON both read as undefined, while errors of the
        // store are passed on. Use `get` for records saved as plain strings, such as `pkce`.
        return JSON.parse(await get(name) ?? 'null') ?? undefined
      }
      catch (error) {
        if (error instanceof SyntaxError)
          return undefined
        throw error
      }
    },
    // Strings are stored as they are, so `get` returns a verifier without added quotes.
    set: (name: RecordName, value: unknown) => secrets.set(keyOf(name), typeof value === 'string' ? value : JSON.stringify(value)),
    async remove(...names: RecordName[]) {
      for (const name of names)
        await secrets.del(keyOf(name))
    },
  }
}

export async function readFlow(records: LoginRecords): Promise<Flow | undefined> {
  const flow = await records.read<Flow>('flow')
  const isValid = flow && (flow.status === 'pending' ? typeof flow.startedAt === 'number' : flow.status === 'incomplete' && typeof flow.updatedAt === 'number')
  return isValid ? flow : undefined
}

export function isPending(flow: Flow | undefined, pendingMs: number): boolean {
  // With 30,000 ms, a login begun 29 seconds ago is pending, and one begun exactly 30 seconds ago
  // is not.
  return flow?.status === 'pending' && Date.now() - flow.startedAt < pendingMs
}

export function markPending(records: LoginRecords): Promise<void> {
  return records.set('flow', { status: 'pending', startedAt: Date.now() } satisfies Flow)
}

export async function markIncomplete(records: LoginRecords): Promise<void> {
  // Without `lastAuthUrl`, `reopen` begins a new login instead of showing the failed one again.
  await records.remove('pkce', 'lastAuthUrl')
  await records.set('flow', { status: 'incomplete', updatedAt: Date.now() } satisfies Flow)
}
