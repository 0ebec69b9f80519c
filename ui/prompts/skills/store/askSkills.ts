import type { SkillsRequests } from '#shared/channels/skills.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'

type Data<C extends keyof SkillsRequests> = NonNullable<ReturnType<SkillsRequests[C]>['data']>

/** The data of a good answer; any other fails with what the desktop process says, without its marks for the log. */
export async function askSkills<C extends keyof SkillsRequests>(channel: C, ...args: Parameters<SkillsRequests[C]>): Promise<Data<C>> {
  const { status, data, message } = await requireDesktopApi().sendAndReceive(channel, ...args) as ReturnType<SkillsRequests[C]>
  if (status !== 200 || data === undefined)
    throw new Error(message?.replaceAll('[skills] ', '') || 'The skills could not be reached')
  return data as Data<C>
}
