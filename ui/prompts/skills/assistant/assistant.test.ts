/*
 * Runs `readSkillReply` on whole replies as a model might send them and compares the complete
 * draft. Five of the cases wrap one and the same file differently and must give the same skill;
 * the last two have no usable head and must give undefined.
 */
import { expect, it } from 'vitest'
import { readSkillReply } from './readSkillReply.ts'

/**
 * The inner `sh` fence and the later `---` belong to the instructions, so cutting at the first of
 * either would lose "End".
 */
const file = '---\nname: My Skill\ndescription: "Use when: always"\ntags: ["One", two]\n---\n\n# Do\n\n```sh\nls\n```\n\n---\nEnd'
const skill = { skillId: 'my-skill', description: 'Use when: always', instructions: '# Do\n\n```sh\nls\n```\n\n---\nEnd', tags: ['one', 'two'] }

it.each([
  ['alone', file, skill],
  ['in a fence, with words around it', `Here it is:\n\n\`\`\`markdown\n${file}\n\`\`\`\nEnjoy!`, skill],
  ['after a line that separates a remark', `Here it is.\n\n---\n\n${file}`, skill],
  ['after a remark that looks like a head', `---\nNote: it is short.\n\n${file}`, skill],
  ['in a longer fence', `\`\`\`\`md\n${file}\n\`\`\`\``, skill],
  ['without instructions', '---\nname: a\ndescription: b\n---', { skillId: 'a', description: 'b', instructions: '', tags: [] }],
  ['without a head', 'I cannot do that.', undefined],
  ['without a description', '---\nname: a\n---\ntext', undefined],
])('reads a skill %s', (_, reply, expected) => {
  expect(readSkillReply(reply)).toEqual(expected)
})
