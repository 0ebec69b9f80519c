export interface CustomHeaderRow { key: string, value: string }

type CustomHeaderError = 'incomplete' | 'invalidName' | 'invalidValue' | 'duplicateName'

interface CustomHeaderResult { headers: Record<string, string>, valid: boolean, error?: CustomHeaderError }

/** The characters that HTTP allows in a header's name. */
const HEADER_NAME = /^[\w!#$%&'*+.^`|~-]+$/

/** Checks the headers that a user attaches to a provider, up to the first row that cannot stand. */
export function validateCustomHeaderRows(rows: CustomHeaderRow[]): CustomHeaderResult {
  const headers: Record<string, string> = {}
  const seen = new Set<string>()
  const refuse = (error: CustomHeaderError): CustomHeaderResult => ({ headers: {}, valid: false, error })
  for (const row of rows) {
    const key = row.key.trim()
    const isBlank = row.value.trim() === ''
    if (!key && isBlank)
      continue
    if (!key || isBlank)
      return refuse('incomplete')
    if (!HEADER_NAME.test(key))
      return refuse('invalidName')
    if (/[^\t\x20-\x7E\xA0-\xFF]/.test(row.value))
      return refuse('invalidValue')
    if (seen.has(key.toLowerCase()))
      return refuse('duplicateName')
    seen.add(key.toLowerCase())
    headers[key] = row.value
  }
  return { headers, valid: true }
}
