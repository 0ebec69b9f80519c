import { addressOf } from '../addresses.ts'

/** Pages that may call an engine, separated by commas. */
export function allowedOrigins(
  { allowedNetworkOrigins = '', allowZideZareziAccess }: { allowedNetworkOrigins?: string, allowZideZareziAccess?: boolean },
): string {
  const listed = allowedNetworkOrigins.replace(/\s/g, '').split(',').filter(Boolean)
  return [...new Set([...listed, ...allowZideZareziAccess ? [addressOf('webApp')] : []])].join()
}
