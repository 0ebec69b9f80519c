import type { LiveContextRow } from '#ui/data/schema/schema.ts'

export interface TextPlaceholder { name: string, required: boolean, description: string }

/** {name:'description'}, or {name?:'description'} if the value may stay empty. */
const PLACEHOLDER = /\{([\p{L}_][\p{L}\p{N}_-]*)(\?)?:\s*'([^']*)'\s*\}/gu

function parseTextPlaceholders(text?: string | null): TextPlaceholder[] {
  return [...(text ?? '').matchAll(PLACEHOLDER)].map(([, name, optional, description]) => ({ name: name!, required: !optional, description: description! }))
}

/** A placeholder without a value vanishes. `write` also gets the text before and after it. */
export function fillTextPlaceholders(
  text: string,
  values: Record<string, unknown>,
  write: (value: string, before: string, after: string) => string = value => value,
): string {
  return text.replace(PLACEHOLDER, (placeholder, name: string, _optional, _description, position: number) =>
    write(String(values[name] ?? ''), text.slice(0, position), text.slice(position + placeholder.length)))
}

export const withoutPlaceholders = (text: string) => text.replace(PLACEHOLDER, '')

/** Each name once; it is required when one of its places requires it. */
function uniquePlaceholders(found: TextPlaceholder[]): TextPlaceholder[] {
  return [...Map.groupBy(found, ({ name }) => name).values()].map(([first, ...others]) => ({
    ...first!,
    required: first!.required || others.some(({ required }) => required),
  }))
}

export function collectLiveContextPlaceholders({ payload, prompt }: Pick<LiveContextRow, 'payload' | 'prompt'>): TextPlaceholder[] {
  return uniquePlaceholders([payload.url, payload.body, prompt, ...Object.values(payload.headers ?? {})].flatMap(parseTextPlaceholders))
}

/** Whether a live context has values that a model must fill in: without them, the request would be about something else. */
export function needsValues(liveContext: Pick<LiveContextRow, 'payload' | 'prompt'>): boolean {
  return collectLiveContextPlaceholders(liveContext).some(({ required }) => required)
}

/** "pull" if the live context is set to it, or needs values. */
export function modeOf(liveContext: Pick<LiveContextRow, 'extras' | 'payload' | 'prompt'>): 'push' | 'pull' {
  return liveContext.extras?.mode === 'pull' || needsValues(liveContext) ? 'pull' : 'push'
}
