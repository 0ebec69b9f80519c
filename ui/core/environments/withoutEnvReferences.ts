/** For what a model or a page has written and a prompt takes over: it must not call for the user's keys. The names stay readable. */
export const withoutEnvReferences = (text: string): string => text.replaceAll('{VORN_', '{ VORN_')
