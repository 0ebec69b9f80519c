import { registerRoutes } from './core/routes.ts'

/** Where every room of the program plugs in its pages, start-up tasks and additions to other rooms. */
export function registerRooms(): void {
  registerRoutes([
    { path: '/:rest(.*)*', page: () => import('./FirstPage.vue') },
  ])
  if (import.meta.env.DEV || import.meta.env.VITE_GALLERY)
    registerRoutes([{ path: '/gallery/:part?', page: () => import('./kit/gallery/GalleryPage.vue') }])
}
