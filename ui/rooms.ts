import { registerChat } from './chat/registerChat.ts'
import { registerRoutes } from './core/routes.ts'
import { registerModels } from './models/registerModels.ts'
import { registerFrame } from './shell/registerFrame.ts'
import { registerSettings } from './shell/settings/registerSettings.ts'

/** Where every room of the program plugs in its pages, start-up tasks and additions to other rooms. */
export function registerRooms(): void {
  registerModels()
  registerChat()
  registerFrame()
  registerSettings()
  if (import.meta.env.DEV || import.meta.env.VITE_GALLERY)
    registerRoutes([{ path: '/gallery/:part?', page: () => import('./kit/gallery/GalleryPage.vue') }])
}
