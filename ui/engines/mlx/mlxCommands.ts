/*
 * Defines the palette commands for MLX, chosen once when the module loads: two open settings
 * pages, the third updates the server.
 */
import type { RoomCommand } from '#ui/core/page/commands.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone } from '#ui/core/notices/toast.ts'
import { isMLXOffered } from './isMLXOffered.ts'
import { useMLXServiceStore } from './mlxServiceStore.ts'

/** None on other machines. */
export const mlxCommands: RoomCommand[] = isMLXOffered
  ? [
      { name: 'openMLXSettings', section: 'settings', icon: 'IconMLX', keywords: ['apple silicon', 'engine'], to: '/settings/local-engines?engine=mlx' },
      { name: 'openMLXModels', section: 'settings', icon: 'IconMLX', keywords: ['apple silicon', 'local models'], to: '/settings/local-models?engine=mlx' },
      {
        name: 'updateMLX',
        section: 'desktop',
        icon: 'IconMLX',
        keywords: ['update mlx', 'mlx service update', 'apple silicon model service'],
        // Read again at each call, so the update is hidden until the service info reports an
        // installed server.
        isVisible: () => useMLXServiceStore().isInstalled,
        async execute() {
          // Loaded on demand, so that listing the commands does not pull in the setup code.
          const { useMLXSetupStore } = await import('./mlxSetupStore.ts')
          // Not awaited: the notice below says that the update has started, not that it has
          // succeeded.
          useMLXSetupStore().forceUpdateMLXService()
          tellDone(t('commandPalette.commands.updateMLX.started'))
        },
      },
    ]
  : []
