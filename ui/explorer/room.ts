import type { Room } from '#ui/core/room.ts'

/** Pages that help to decide about models. They store nothing but their own presets. */
export const explorer: Room = {
  name: 'explorer',
  pages: [
    { path: '/model-matchmaker', name: 'model-matchmaker', page: () => import('./matchmaker/ModelMatchmakerPage.vue') },
    { path: '/context-explorer', name: 'context-explorer', page: () => import('./context/ContextExplorerPage.vue') },
  ],
  commands: [
    {
      name: 'openModelMatchmaker',
      icon: 'tabler:adjustments-search',
      keywords: ['models', 'compare', 'strengths', 'ranking', 'recommend'],
      to: '/model-matchmaker',
    },
    {
      name: 'openContextExplorer',
      icon: 'tabler:telescope',
      keywords: ['memory', 'vram', 'gpu', 'tokens', 'window', 'lessons', 'learn'],
      to: '/context-explorer',
    },
  ],
}
