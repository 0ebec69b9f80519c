import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'

const CORS = /\b(?:CORS|Access-Control-Allow-Origin|preflight|Failed to fetch|ERR_FAILED|Network error during upload)\b/i
const WRONG_REGION = /PermanentRedirect|Moved Permanently|HTTP\s*301|301\s*Moved/i
const STORAGE_XML = /<\?xml|<(?:Error|Code|Message)>/i

const collapse = (text: string) => text.replace(/\s+/g, ' ').trim()
const contentOf = (element: string, text: string) => new RegExp(`<${element}>([\\s\\S]*?)</${element}>`, 'i').exec(text)?.[1]?.trim()

/** Finds the message of a server's error, which may stand in any of these fields. */
function pickArtifactErrorText(value: unknown): string | undefined {
  const { message, error, detail, title, code } = (value ?? {}) as Record<string, unknown>
  const inner = (error ?? {}) as Record<string, unknown>
  return [value, message, error, detail, title, code, inner.message, inner.detail, inner.code].find((text): text is string =>
    typeof text === 'string' && text.trim() !== '',
  )
}

/** Tells the user what an error means, without status lines and the storage's markup. */
export function describeArtifactError(error: unknown): string {
  const text = (error instanceof Error ? error.message : String(error ?? ''))
    .replace(/^Error invoking remote method (?:'[^']*'|"[^"]*"): /, '')
    .replace(/^(?:Error: )+/i, '')
    .trim()
  if (CORS.test(text))
    return t('cloud.sharing.corsBlocked')
  if (WRONG_REGION.test(text))
    return t('cloud.sharing.wrongRegion')
  if (STORAGE_XML.test(text)) {
    const [code, message] = [contentOf('Code', text), contentOf('Message', text)]
    if (code || message)
      return collapse(code && message ? `${message} (${code})` : code || message!)
  }
  const json = /^[{[][\s\S]*[}\]]$/.test(text) ? text : /\{[\s\S]*\}/.exec(text)?.[0]
  const told = json && pickArtifactErrorText(tryParseJson(json))
  if (told)
    return collapse(told)
  const plain = collapse(text.replace(/<[^>]*>/g, ' '))
  // Only a server's answer puts what it means behind its status; our own texts may hold names with brackets.
  const answer = /(?:HTTP|Presign failed:) \d{3}\b(.*)/.exec(plain)?.[1]
  return (/\(([^)]+)\)/.exec(answer ?? '')?.[1] ?? answer)?.trim() || plain
}
