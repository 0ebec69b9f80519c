/*
 * Opens the rooms one after another by handing their records to `openRoom`, two of them under a
 * condition.
 */
import { agent } from './agent/room.ts'
import { chat } from './chat/room.ts'
import { isAccountOffered } from './cloud/account/isAccountOffered.ts'
import { cloud } from './cloud/room.ts'
import { context } from './context/room.ts'
import { openRoom } from './core/room.ts'
import { engines } from './engines/room.ts'
import { explorer } from './explorer/room.ts'
import { knowledge } from './knowledge/room.ts'
import { forge } from './media/forge/room.ts'
import { media } from './media/room.ts'
import { models } from './models/room.ts'
import { personas } from './personas/room.ts'
import { presets } from './presets/room.ts'
import { prompts } from './prompts/room.ts'
import { shell } from './shell/room.ts'
import { tools } from './tools/room.ts'
import { webdata } from './webdata/room.ts'

/** All rooms of the program. A new one adds its record here; the other rooms that it may use stand in `.dependency-cruiser.mjs`. */
export function openRooms(): void {
  for (const room of [models, chat, context, webdata, tools, engines, knowledge, prompts, personas, presets, explorer, agent, media, forge, shell])
    openRoom(room)
  // Asked when the rooms are opened, not when the module is loaded.
  if (isAccountOffered())
    openRoom(cloud)
  // Vite passes its variables as text, so any non-empty value opens the gallery, even `false`. The
  // page is imported by a function, which loads its code when the route is first visited rather
  // than at the start.
  if (import.meta.env.DEV || import.meta.env.VITE_GALLERY)
    openRoom({ name: 'gallery', pages: [{ path: '/gallery/:part?', page: () => import('./kit/gallery/GalleryPage.vue') }] })
}
