/** Finds keys, tokens and logins by the words before them. */
const SECRET = /(\bbearer\s+|[?&](?:key|code|state)=|(?:\bapi[-_ ]?key|token|secret|password)["']?\s*[:=]\s*["']?)[^\s"',;&]{8,}/gi

/** A program's output for the log: it may repeat the keys and logins that it works with. */
export const withoutSecrets = (text: string): string => text.replace(SECRET, '$1…')
