import { createEventHook } from '@vueuse/core'

interface ToSplit { parentRefId: string }

const toolsets = createEventHook<ToSplit>()
const attachments = createEventHook<ToSplit & { tab: string, anchorId?: string }>()
const modelSelector = createEventHook<ToSplit>()
const workspaceDiff = createEventHook<ToSplit>()

/** Lets any screen ask the add-ons of one split to open. Each listener looks for its own split's id. */
export function useComposerEvents() {
  return {
    onOpenToolsetsPopover: toolsets.on,
    triggerOpenToolsetsPopover: toolsets.trigger,
    onOpenAttachmentsPopoverAndSelectTab: attachments.on,
    triggerOpenAttachmentsPopoverAndSelectTab: attachments.trigger,
    onOpenModelSelector: modelSelector.on,
    triggerOpenModelSelector: modelSelector.trigger,
    onToggleWorkspaceDiffPanel: workspaceDiff.on,
    triggerToggleWorkspaceDiffPanel: workspaceDiff.trigger,
  }
}
