import { serializeForLog } from './serializeForLog.ts'

/** Text of any value for a log line; never throws. */
function describe(value: unknown): string {
  if (typeof value === 'string')
    return value
  if (value instanceof Error)
    return value.stack ?? `${value.name}: ${value.message}`
  if (typeof value === 'object' && value !== null)
    return toJson(value)
  return String(value)
}

function toJson(value: unknown): string {
  return String(JSON.stringify(serializeForLog(value)))
}

const toNumberText = (value: unknown) => typeof value === 'symbol' || typeof value === 'object' ? 'NaN' : String(Number(value))

const directives: Record<string, (value: unknown) => string> = {
  s: value => typeof value === 'object' && value !== null ? describe(value) : String(value),
  d: toNumberText,
  i: toNumberText,
  f: toNumberText,
  j: toJson,
  o: describe,
  O: describe,
}

/** One line of text from the arguments of a log call, printf style when the first one is a text. */
export function formatLogArguments(args: readonly unknown[]): string {
  const [format, ...values] = args
  if (typeof format !== 'string')
    return args.map(describe).join(' ')

  const text = format.replace(/%([sdifjoO%])/g, (written, directive: string) => {
    if (directive === '%')
      return '%'
    return values.length > 0 ? directives[directive]!(values.shift()) : written
  })
  return [text, ...values.map(describe)].filter(piece => piece !== '').join(' ')
}
