/*
 * Holds the buttons beside the agent composer: which exist, in what order, and whether they are
 * visible. The state is created once and shared by all composers. It starts with the built-in
 * order, takes over the stored settings when they arrive, and is written back after each change
 * made through the returned members. Three add-ons are borrowed from the chat's composer, and two
 * belong to agent mode and appear only when their split has something to show.
 */
import type { Component } from 'vue'
import { createGlobalState } from '@vueuse/core'
import { computed, reactive } from 'vue'
import { composerAddOns } from '#ui/chat/composer/composerAdditions.ts'
import { openAddOn } from '#ui/chat/composer/openedAddOn.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { lateComponent } from '#ui/core/page/lateComponent.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { toggleDiffPanel } from '../git/diffPanel.ts'
import WorkspaceDiffButton from '../git/WorkspaceDiffButton.vue'
import { usePlanDrawer } from '../plan/planDrawer.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'
import PlanHistoryButton from './PlanHistoryButton.vue'

export interface AgentModeAddOn {
  /**
   * Also stored in the user's order, so a renamed add-on loses its place there.
   */
  id: string
  /** Message key. */
  label: string
  icon: string
  /** Gets `splitId`. */
  button: Component
  /** For the menu that replaces the buttons where there is no room. */
  open: (splitId: string) => void
  isShown?: (splitId: string) => boolean
}

/** An add-on that the chat's composer has, too. */
function ofChat(id: string, label: string, icon: string): AgentModeAddOn {
  // The id has to exist among the chat's add-ons, or building the list throws.
  return { id, label, icon, button: lateComponent(composerAddOns().find(addOn => addOn.id === id)!.button), open: splitId => openAddOn(splitId, id) }
}

function allAddOns(): AgentModeAddOn[] {
  return [
    ofChat('attachment', 'attachmentsManager.title', 'tabler:paperclip'),
    ofChat('prompt-library', 'prompts', 'tabler:books'),
    ofChat('user-persona', 'userPersonas.title', 'tabler:user-circle'),
    {
      id: 'workspace-diff',
      label: 'agentMode.git.workspaceDiff',
      icon: 'tabler:git-compare',
      button: WorkspaceDiffButton,
      open: toggleDiffPanel,
      isShown: splitId => isRunningAsApp && Boolean(useAgentModeStore(splitId).setup.workspacePath),
    },
    {
      id: 'plan-history',
      label: 'agentMode.addOns.planHistory',
      icon: 'tabler:clipboard-list',
      button: PlanHistoryButton,
      open: splitId => (usePlanDrawer(splitId).value = true),
      isShown: splitId => useAgentModeStore(splitId).planHistory.length > 0,
    },
  ]
}

const KEYS = { order: 'agentModeAddOns.order', visible: 'agentModeAddOns.visible' }

/** The add-ons of all agents' composers, in the user's order. */
export const useAgentModeAddOns = createGlobalState(() => {
  const settings = useSettingsStore()
  const known = allAddOns()
  const state = reactive({ order: known.map(({ id }) => id), isVisible: true })

  async function load(): Promise<void> {
    const [order, visible] = await Promise.all([settings.findSetting(KEYS.order, ''), settings.findSetting(KEYS.visible, '')])
    const stored = tryParseJson(order)
    // The stored order comes first, and add-ons it lacks follow in their built-in order. A stored
    // ["user-persona", "attachment"] is thus followed by prompt-library, workspace-diff and
    // plan-history. The set drops the repeated ids.
    if (Array.isArray(stored))
      state.order = [...new Set([...stored as string[], ...state.order])]
    // Only a stored "0" hides them, so without a setting they are visible.
    state.isVisible = visible !== '0'
  }
  const loaded = load()

  async function save(): Promise<void> {
    await loaded
    await Promise.all([settings.setSetting(KEYS.order, JSON.stringify(state.order)), settings.setSetting(KEYS.visible, state.isVisible ? '1' : '0')])
  }

  return {
    state,
    addOns: computed({
      // A stored id without an add-on is passed over here but stays in the order until a new one
      // is set.
      get: () => state.order.flatMap(id => known.find(addOn => addOn.id === id) ?? []),
      set(addOns) {
        state.order = addOns.map(({ id }) => id)
        void save()
      },
    }),
    toggle(): void {
      state.isVisible = !state.isVisible
      void save()
    },
    reset(): void {
      // The ids are collected into a new array, so the list of known add-ons is not shared with
      // the state.
      Object.assign(state, { order: known.map(({ id }) => id), isVisible: true })
      void save()
    },
  }
})
