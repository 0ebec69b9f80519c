import type { SkillDraft } from '../page/useSkillEditor.ts'
import { parseSkillFrontmatter, readSkillInstructions } from '#shared/skills/skillMd.ts'
import { normalizeTagList } from '#ui/kit/search/tagList.ts'
import { toSkillName } from '../page/skillForm.ts'

function readSkillAt(reply: string, start: number): SkillDraft | undefined {
  const [, fence] = /(`{3,})[^\n`]*\n$/.exec(reply.slice(0, start)) ?? []
  const file = reply.slice(start)
  // A fence around the whole ends with its last line of that kind; those inside belong to the instructions.
  const end = fence ? file.lastIndexOf(`\n${fence}`) : -1
  const text = end < 0 ? file : file.slice(0, end)
  const meta = parseSkillFrontmatter(text)
  if (!meta)
    return undefined
  const tags = /^tags:(.*)$/m.exec(text.slice(0, text.indexOf('\n---')))?.[1] ?? ''
  return {
    skillId: toSkillName(meta.name),
    description: meta.description,
    instructions: readSkillInstructions(text),
    tags: normalizeTagList(tags.replace(/[[\]"']/g, '').split(',')),
  }
}

/** The skill file in a model's reply, with or without words and a fence around it; nothing when there is none. */
export function readSkillReply(reply: string): SkillDraft | undefined {
  for (const { index } of reply.matchAll(/^---[ \t]*$/gm)) {
    // Such a line may also separate a remark from the file.
    const skill = readSkillAt(reply, index)
    if (skill)
      return skill
  }
  return undefined
}
