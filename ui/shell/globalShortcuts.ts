/*
 * Binds the ids of shortcuts to what they do: changing the appearance, opening pages, running
 * additions, showing overlays and choosing the keys that send a message. Handlers are registered
 * once per call of the installer, but read stores and flags only when they are triggered, so they
 * act on the current state. Changes of appearance and of the sending keys are followed by a short
 * notice with the new value.
 */
import type { Router } from 'vue-router'
import type { Result } from '#ui/core/result.ts'
import { useEventBus } from '@vueuse/core'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { hasPage } from '#ui/core/page/routes.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { additionsByName } from '#ui/core/room.ts'
import { SEND_MODIFIERS } from '#ui/core/typing/sendModifiers.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { useAppearanceStore } from '#ui/kit/appearance/appearanceStore.ts'
import { codeThemeList } from '#ui/kit/appearance/codeThemes.ts'
import { COLOR_NAMES } from '#ui/kit/appearance/colorNames.ts'
import { useSendOnEnter } from '#ui/kit/inputs/sendOnEnter.ts'
import { useKeyboardShortcutsStore } from '#ui/kit/shortcuts/keyboardShortcutsStore.ts'
import { useKeyboardShortcuts } from '#ui/kit/shortcuts/useKeyboardShortcuts.ts'

/**
 * Several ids may lead to the same path. A path may carry a query, as that of the MLX models does.
 */
const PAGES: Record<string, string> = {
  'general.show-keyboard-shortcuts': '/settings/keyboard-shortcuts',
  'general.settings': '/settings/general',
  'general.open-environments': '/settings/environments',
  'navigation.open-model-hub': '/settings/model-providers',
  'navigation.open-remote-models': '/settings/model-providers',
  'navigation.open-local-models': '/settings/local-models',
  'navigation.open-mlx-models': '/settings/local-models?engine=mlx',
  'navigation.open-model-squad': '/settings/model-squad',
  'navigation.open-toolbox': '/toolbox',
  'navigation.open-tools-tab': '/toolbox',
  'navigation.open-toolsets-tab': '/toolbox/toolsets',
  'navigation.open-live-contexts-tab': '/toolbox/live-contexts',
  'navigation.open-personas': '/persona-studio',
  'navigation.open-turnstiles': '/turnstiles',
  'navigation.open-knowledge-stack': '/knowledge-stacks',
  'navigation.open-prompts-library': '/prompt-studio',
}

/** In the list of code themes these are called "Dark" and "Light". Alone, that would sound like the whole program. */
const FULL_NAMES: Record<string, string> = { 'vitesse-dark': 'Vitesse Dark', 'vitesse-light': 'Vitesse Light' }

function nameOfCodeTheme(id: string): string {
  // A theme that neither list knows is told by its bare id.
  return FULL_NAMES[id] ?? codeThemeList.find(theme => theme.id === id)?.label ?? id
}

/** Connects the shortcuts that work on every page with what they do. */
export function installGlobalShortcuts(router: Router): void {
  const { onTrigger } = useKeyboardShortcuts()
  const { initialize, unregister } = useKeyboardShortcutsStore()
  const store = useAppearanceStore()
  const flags = useUiFlags()
  const tell = (summary: string) => useAppToast().add({ severity: 'info', summary, life: 1500 })

  const isZen = () => store.appearance.mode === 'zen'
  const choice = (name: string) => t(`studio3.settings.appearance.${name}`)
  const fontSize = () => `${store.appearance.fontSize} px`
  // Each pair holds a change and a function for the value to show. The value has to be a function,
  // as it is read after the change: from normal mode, `toggle-zen-mode` first asks for zen, and
  // `isZen` then answers true, which gives "on".
  const appearanceActions: Record<string, [change: () => Promise<Result<unknown>>, value: () => string]> = {
    'toggle-theme': [store.cycleTheme, () => choice(`themes.${store.appearance.appTheme}`)],
    'cycle-accent-color': [store.cycleAccentColor, () => t(COLOR_NAMES[store.appearance.accent])],
    'cycle-mode': [store.cycleMode, () => choice(`modes.${store.appearance.mode}`)],
    'toggle-zen-mode': [() => store.setPreferredMode(isZen() ? 'normal' : 'zen'), () => t(`keyboardShortcuts.changed.${isZen() ? 'on' : 'off'}`)],
    'cycle-font-style': [store.cycleFontStyle, () => choice(`fontStyles.${store.appearance.fontStyle}`)],
    'cycle-code-theme': [store.cycleCodeTheme, () => nameOfCodeTheme(store.appearance.activeCodeTheme)],
    'increase-font-size': [store.increaseFontSize, fontSize],
    'decrease-font-size': [store.decreaseFontSize, fontSize],
    'reset-font-size': [store.resetFontSize, fontSize],
  }
  for (const [action, [change, value]] of Object.entries(appearanceActions)) {
    onTrigger(`appearance.${action}`, async () => {
      // A change that fails gives no notice here, since the value shown would not be a new one.
      if ((await change()).isOk)
        tell(t(`keyboardShortcuts.changed.${action}`, { value: value() }))
    })
  }

  for (const [id, path] of Object.entries(PAGES)) {
    // Nobody should meet the keys of a page that this build lacks.
    if (!hasPage(router, path)) {
      // The shortcut is removed only after `initialize` has resolved. Installing the others
      // doesn't wait for that.
      void initialize().then(() => unregister(id))
      continue
    }
    onTrigger(id, () => {
      // Checked at each press, so the keys do nothing while something covers the page and work
      // again once it is gone.
      if (flags.isPageCovered.value)
        return
      // Open palette surfaces are closed before the navigation begins, so they don't lie over the
      // new page.
      flags.closeCommandPaletteNavigableSurfaces()
      void router.push(path)
    })
  }
  for (const [id, run] of additionsByName('shortcuts'))
    onTrigger(id, () => void run())
  onTrigger('general.show-keyboard-shortcuts-help', () => { flags.isKeyboardShortcutsHelpVisible.value = true })
  // The variables of a locked workspace cannot be read.
  onTrigger('general.quick-select-environment', () => { flags.isEnvironmentVariableQuickSelectorVisible.value = !useWorkspaceLockStore().isWorkspaceLocked })

  const { loadModifier, saveModifier } = useSendOnEnter()
  const sendOnEnterBus = useEventBus(BUS_MESSAGES.SYNC_SEND_TO_ENTER)
  onTrigger('conversation.toggle-send-on-enter', async () => {
    // The modifier is loaded anew at each press, so a choice made elsewhere counts. The remainder
    // leads from the last entry back to the first: of three, index 2 gives (2 + 1) % 3 = 0. A
    // value that isn't in the list has index -1 and also leads to the first.
    const next = SEND_MODIFIERS[(SEND_MODIFIERS.indexOf(await loadModifier()) + 1) % SEND_MODIFIERS.length]!
    // Saving comes first: if it throws, neither the listeners nor the user are told of a change.
    await saveModifier(next)
    // `isEnabled` is true only when no modifier is needed, and any other choice turns it off.
    sendOnEnterBus.emit({ isEnabled: next === 'none', modifier: next, originId: 'keyboard-shortcut', originatorOnly: false })
    tell(t('labelled', { label: t('composer.sendWith'), value: t(`message.sendModifier.${next}`) }))
  })
}
