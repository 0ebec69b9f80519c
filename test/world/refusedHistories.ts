/** What services refuse in a conversation that another model has begun, each in its own words. */
const REFUSED: { path: RegExp, body: RegExp, words: string }[] = [
  { path: /\/responses/, body: /"type":"item_reference"/, words: 'Item with id \'rs_1\' not found. Items are not persisted when `store` is set to false.' },
  { path: /\/responses/, body: /"encrypted_content":"(?!sealed-)/, words: 'The encrypted content for item rs_1 could not be verified.' },
  { path: /\/completions/, body: /"tool_call_id":"ws_/, words: 'Invalid \'messages[1].tool_calls[0].id\': string too long.' },
  { path: /\/(?:responses|completions|messages)/, body: /"name":"server:/, words: 'Invalid name: string does not match pattern \'^[a-zA-Z0-9_-]+$\'.' },
  { path: /\/(?:messages|converse)/, body: /"tool_?use_?id":"[\w-]*[^\w"-]/i, words: 'tool_use.id: String should match pattern \'^[a-zA-Z0-9_-]+$\'' },
  { path: /generateContent/i, body: /"toolCall"(?!.*"toolResponse")/, words: 'Please ensure that the number of function response parts is equal to the number of function call parts of the function call turn.' },
]

export function refusalOf(path: string, body: unknown): object | undefined {
  const text = JSON.stringify(body) ?? ''
  const message = REFUSED.find(refused => refused.path.test(path) && refused.body.test(text))?.words
  // Each service looks for its own fields.
  return message ? { type: 'error', message, error: { type: 'invalid_request_error', message, code: 400, status: 'INVALID_ARGUMENT' } } : undefined
}
