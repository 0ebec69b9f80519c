/*
 * Sets up the skills area on a temporary home folder and answers its channels directly in this
 * process, with no page connection between.
 */
import type { RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createSkillsArea } from '#main/skills/skillsArea.ts'
import { silentPage } from './silentPage.ts'

/** The skills' service with a home folder of its own. */
export function openSkills() {
  const home = mkdtempSync(join(tmpdir(), 'skills-'))
  // On POSIX systems os.homedir() follows HOME, so it is set before the area is created.
  vi.stubEnv('HOME', home)
  const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() }
  const channels = createChannelRegistry()
  // The data folder lies inside the home folder, so remove clears both at once.
  createSkillsArea({ userDataPath: join(home, 'data'), log }).register(channels)
  return {
    home,
    skillsFolder: join(home, 'data', 'skills'),
    log,
    ask: async <C extends RequestChannel>(channel: C, ...args: RequestArgs<C>) => channels.answer(silentPage(), channel, args) as never,
    remove: () => rmSync(home, { recursive: true, force: true }),
  }
}
