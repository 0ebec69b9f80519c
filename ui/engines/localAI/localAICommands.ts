/*
 * Offers two commands for Local AI: one leads to its settings, the other updates the engine and is
 * visible while the engine is installed.
 */
import type { RoomCommand } from '#ui/core/page/commands.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone } from '#ui/core/notices/toast.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'

export const localAICommands: RoomCommand[] = [
  { name: 'openLocalAISettings', section: 'settings', icon: 'IconOllama', keywords: ['ollama', 'engine'], to: '/settings/local-engines?engine=localai' },
  {
    name: 'updateLocalAI',
    section: 'desktop',
    icon: 'tabler:device-desktop-up',
    keywords: ['update local ai', 'update ollama', 'local ai service'],
    isVisible: () => useLocalAIServiceStore().isInstalled,
    async execute() {
      // Loaded on first use, so listing the commands does not load the setup store.
      const { useLocalAISetupStore } = await import('./localAISetupStore.ts')
      // Not awaited: the message below says that the update has begun, not that it succeeded.
      useLocalAISetupStore().forceUpdateLocalAIService()
      tellDone(t('commandPalette.commands.updateLocalAI.started'))
    },
  },
]
