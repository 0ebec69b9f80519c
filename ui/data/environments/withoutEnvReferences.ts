/** For what a model or a page has written and a prompt takes over: it must not call for the user's keys. The names stay readable. */
export const withoutEnvReferences = (text: string): string => text.replaceAll('{VORN_', '{ VORN_')

/** A reference that only filling or decoding has put together was written by nobody: an imported text could hide one so. */
export function withoutHiddenReferences(text: string, written: readonly string[]): string {
  return text.replace(/\{VORN_\w+\}/g, reference => written.some(piece => piece.includes(reference)) ? reference : withoutEnvReferences(reference))
}
