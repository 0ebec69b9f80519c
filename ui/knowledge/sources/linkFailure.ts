import { t } from '#ui/core/i18n/i18n.ts'

const KNOWN = ['403', '404', '409']

/** Says which page could not be read, and what the user can do instead. Readers tell the status by itself or within their message. */
export function describeLinkFailure(url: string, { message, status: given }: Error & { status?: number }): Error {
  const status = given ? String(given) : /\((\d{3}) /.exec(message)?.[1]
  const key = status === undefined ? 'other' : KNOWN.includes(status) ? status : 'http'
  return new Error(t(`knowledgeStack.linkFailure.${key}`, { url, status, message }))
}
