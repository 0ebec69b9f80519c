/*
 * Feeds sample replies to the readers and checks what they make of them. The samples cover clean
 * JSON, JSON in containers or sections, fenced blocks, broken JSON and plain words. An expected
 * undefined means that the reader must give no answer rather than a guess. The readers are called
 * directly with strings, so no model is asked.
 */
import { describe, expect, it } from 'vitest'
import { extractPromptFromFence, extractTextFromValue, looksLikeRefusal, readGeneratedPrompt, readImprovedPrompt, readSuggestedTags } from './toolReplies.ts'

describe('a generated prompt', () => {
  // Each row holds a name, the reply and the fields to expect. `toMatchObject` compares only the
  // fields that are listed, so a row can leave out the ones it is not about.
  it.each([
    ['as asked for', JSON.stringify({ title: 'T', text: 'Hi {{name!}}', variables: [{ name: 'name', description: 'Who' }], suggestedTags: 'a, A; b' }), { title: 'T', text: 'Hi {{name!}}', variables: [{ name: 'name', required: true, description: 'Who' }], suggestedTags: ['a', 'b'] }],
    ['in a container, in sections', '{"result":{"sections":[{"heading":"TASK","content":"Do it"},"Then stop"]}}', { text: 'TASK:\nDo it\n\nThen stop', title: 'a greeting' }],
    ['in sections below its key', '{"text":{"ROLE":"You are X","TASK":"Do it"}}', { text: 'ROLE:\nYou are X\n\nTASK:\nDo it' }],
    ['in sections with names', '{"IDENTITY":"You are X","TASK":"Do it"}', { text: 'IDENTITY:\nYou are X\n\nTASK:\nDo it' }],
    ['not taken for a scrap of JSON in it', 'Name the capital of Italy. Answer as {"city": "Rome"}', undefined],
    ['in a fence', 'Here is your prompt:\n```\nHi {{name}}\n```\nEnjoy!', { text: 'Hi {{name}}' }],
    ['in a fence, with a list as an example', 'Here is your prompt:\n```\nAnswer as [{"title": "Rome"}]\n```', { text: 'Answer as [{"title": "Rome"}]', title: 'a greeting' }],
    ['with an end that is missing', '{"title": "T", "text": "Say "hello"\nnow', { title: 'T', text: 'Say "hello"\nnow' }],
    ['a list', '[1]', undefined],
    ['only words', 'I would need to know more.', undefined],
  ])('%s', (_, reply, expected) => {
    // The second argument is the user's description. Rows that expect the title "a greeting" check
    // that it is derived from there when the reply has none.
    const read = readGeneratedPrompt(reply, 'a greeting')
    expected ? expect(read).toMatchObject(expected) : expect(read).toBeUndefined()
  })
})

it.each([
  ['{"improvedText":"Better","changes":["One",{"text":"Two"}]}', { improvedText: 'Better', changes: ['One', 'Two'] }],
  ['{"improvedText":{"title":"T","role":"You are X","instructions":"Do it","output":"A list"}}', { improvedText: 'role:\nYou are X\n\ninstructions:\nDo it\n\noutput:\nA list', changes: [] }],
  ['{"improvedText":{"role":"system","content":"Better"}}', { improvedText: 'Better', changes: [] }],
  ['{"improvedText":"  ","changes":[]}', undefined],
  ['The improved prompt:\n```markdown\nBetter\n```', { improvedText: 'Better', changes: [] }],
  ['Looks fine to me.', undefined],
])('reads the improvement in %s', (reply, expected) => {
  expect(readImprovedPrompt(reply)).toEqual(expected)
})

describe('suggested tags', () => {
  // All rows run with "coding" as an existing tag and a limit of 3. In the first, "Coding" goes
  // because it is known in another case, and "review" because it repeats "Review".
  it.each([
    ['without known ones', 'Sure: {"primary":["Coding","Review","review"],"secondary":["qa"],"category":"Development"}', { primary: ['Review'], secondary: ['qa'], category: 'Development' }],
    ['as a plain list', '["a", "b, c"]', { primary: ['a', 'b', 'c'], secondary: [] }],
    ['as a plain list in a fence', '```json\n["a", "b"]\n```', { primary: ['a', 'b'], secondary: [] }],
    ['in words', '**Primary tags:** notes, work\n- meeting\nSecondary: team\nCategory: Business', { primary: ['notes', 'work', 'meeting'], secondary: [], category: 'Business' }],
    ['none', 'No idea', undefined],
    ['none, in a sentence', 'That depends on what you write about, I think', undefined],
  ])('%s', (_, reply, expected) => {
    expect(readSuggestedTags(reply, { existing: ['coding'], maxTags: 3 })).toEqual(expected)
  })

  it('keeps primary ones first when there are too many', () => {
    const names = (word: string, count: number) => Array.from({ length: count }, (_, index) => `${word}${index}`)
    // 20 is cut to the upper limit of 10. The 7 primary tags all fit, which leaves room for 3 of
    // the 6 secondary ones.
    const { primary, secondary } = readSuggestedTags(JSON.stringify({ primary: names('p', 7), secondary: names('s', 6) }), { existing: [], maxTags: 20 })!
    expect([primary.length, secondary.length]).toEqual([7, 3])
  })
})

it('leaves a fence alone that only shows the form, and does not follow endless nesting', () => {
  // The word "format" before the fence marks its content as an example. The next line has the same
  // block without such a word, and there the text is read.
  expect(extractPromptFromFence('Use this format for the prompt:\n```json\n{"text":"x"}\n```')).toBeUndefined()
  expect(extractPromptFromFence('The prompt:\n```json\n{"text":"x"}\n```')).toBe('x')
  // The outer object has depth 0, so the string inside the five objects has depth 5, one more than
  // the reader follows.
  expect(extractTextFromValue({ data: { data: { data: { data: { data: 'deep' } } } } })).toBeUndefined()
})

it.each([['I\'m sorry, but I can\'t do that', true], ['I\'m sorry for the wait. Here it is', false], [' I cannot', false], ['Failed to write', true]])('"%s" is a refusal: %s', (reply, expected) => {
  expect(looksLikeRefusal(reply)).toBe(expected)
})
