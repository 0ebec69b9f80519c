import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { DesktopApi } from '#shared/desktopApi.ts'
import { mkdtempSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createWorkspaceStorageArea } from '#main/storage/workspaceStorageArea.ts'
import { PackedValue, unpackValue } from '#shared/bridgeFrames.ts'
import { silentPage } from './silentPage.ts'

/** Gives this process the desktop's workspace storage on a fresh folder, as a page has it, with other areas that keep something of workspaces. Answers the folder. */
export function openStoragePage(createAreas: (userDataPath: string) => DesktopArea[] = () => []): string {
  const userDataPath = mkdtempSync(join(homedir(), 'storage-'))
  const channels = createChannelRegistry()
  const areas = createAreas(userDataPath)
  for (const area of [...areas, createWorkspaceStorageArea({ userDataPath, log: console, areas: () => areas })])
    area.register(channels)
  const page = silentPage()
  const pass = (value: unknown) => value instanceof PackedValue ? unpackValue(value.bytes) : structuredClone(value)
  globalThis.desktopApi = { sendAndReceive: async (channel: string, ...args: unknown[]) => pass(await channels.answer(page, channel, args)) } as DesktopApi
  return userDataPath
}
