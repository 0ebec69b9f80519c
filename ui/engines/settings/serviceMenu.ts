/*
 * Turns an engine's state into the entries of its service menu. The phase decides which of start,
 * stop and restart are visible, and the installed and busy checks decide what is disabled. The
 * entries only call the actions handed in, so the caller decides how each is carried out.
 */
import type { EngineServiceAction } from '#shared/engines/engineSetup.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { EngineState } from './engineState.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { engineLooks } from '../engineLooks.ts'
import { isBusy, isInstalled } from './engineState.ts'

/** One of several programs that an engine comes in, by what it computes with. */
export interface EngineBuild<Id extends string = string> { id: Id, label: string, icon: string }

/**
 * The results are typed as unknown because the menu drops them with void; an action has to deal
 * with its own failures.
 */
interface ServiceActions {
  perform: (action: EngineServiceAction['action']) => unknown
  /** Without a build the engine chooses. */
  forceUpdate: (build?: string) => unknown
  openArchive: () => unknown
  remove: () => unknown
}

/** Everything that can be done with an engine, in the same order for each. */
export function serviceMenu(state: EngineState, builds: EngineBuild[], { perform, forceUpdate, openArchive, remove }: ServiceActions): MenuItem[] {
  const service = t(engineLooks[state.engine].service)
  const isRunning = state.phase === 'running'
  // Holds back a second action while one is under way, and everything that needs an installed
  // program. The archive entry checks only for being busy, so it can be used before an
  // installation.
  const disabled = !isInstalled(state) || isBusy(state)
  return [
    { label: t('sharedService.actions.restart'), icon: 'tabler:rotate', visible: isRunning, disabled, command: () => void perform('restart') },
    { label: t('sharedService.actions.stop'), icon: 'tabler:player-stop', color: 'error', visible: isRunning, disabled, command: () => void perform('stop') },
    { label: t('sharedService.actions.start'), icon: 'tabler:player-play', visible: !isRunning, disabled, command: () => void perform('start') },
    { separator: true },
    ...builds.length
      ? builds.map(({ id, label, icon }): MenuItem => ({
          label: t('sharedService.actions.forceUpdateTo', { service, build: label }),
          icon,
          disabled,
          // One entry stands here for each build, and its id tells forceUpdate which one to take.
          // With an empty list a single entry calls it without an argument.
          command: () => void forceUpdate(id),
        }))
      : [{ label: t('sharedService.actions.forceUpdate', { service }), icon: 'tabler:refresh-dot', disabled, command: () => void forceUpdate() }],
    { label: t('sharedService.localArchive.title'), icon: 'tabler:archive', disabled: isBusy(state), command: () => void openArchive() },
    { separator: true },
    {
      label: t('dotted', { label: t('sharedService.removal.title', { service }) }),
      icon: 'tabler:trash',
      color: 'error',
      disabled,
      command: () => void remove(),
    },
  ]
}
