import { normalizeError } from '#ui/core/log/normalizeError.ts'
import { serializeForLog } from '#ui/core/log/serializeForLog.ts'
import { insertNotification } from './notifications.ts'

type Metadata = Record<string, unknown>

interface NotificationEntry { message: string, metadata?: Metadata }

/** Writes entries that the user can read later in the notifications log. A failed write is dropped. */
async function write(level: string, { message, metadata }: NotificationEntry): Promise<void> {
  try {
    await insertNotification({ level, message, metadata: metadata && serializeForLog(metadata) as Metadata })
  }
  catch {
    // The entry tells of another failure already, often of this same database.
  }
}

async function exposeException(
  { error, message, options }: { error: unknown, message?: string, options?: { level?: string, metadata?: Metadata } },
): Promise<void> {
  const normalized = normalizeError({ error, fallbackMessage: message })
  await write(options?.level ?? 'error', {
    message: message ?? normalized.message,
    metadata: { ...options?.metadata, errorMessage: normalized.message, ...normalized.metadata },
  })
}

export function useNotificationLogger() {
  return {
    exposeException,
    exposeError: (entry: NotificationEntry) => write('error', entry),
    exposeWarn: (entry: NotificationEntry) => write('warn', entry),
    exposeInfo: (entry: NotificationEntry) => write('info', entry),
  }
}
