import type { ChatSplitExtras } from '../schema/chatSplitExtras.ts'
import type { DynamicAttachmentSelection } from '../schema/selections.ts'

type StoredSelection = Partial<DynamicAttachmentSelection> | null | undefined

export function normalizeDynamicSelection(selection: StoredSelection): DynamicAttachmentSelection {
  return { includeAllAttachments: selection?.includeAllAttachments ?? false, folderIds: selection?.folderIds ?? [] }
}

export function hasDynamicSelection(selection: StoredSelection): boolean {
  return Boolean(selection?.includeAllAttachments || selection?.folderIds?.length)
}

export const LIBRARY_CHOICES = [
  'attachmentsStudioDynamicSelection',
  'attachmentsStudioDynamicSelectionOverridesProject',
  'partialAttachmentsStudioDynamicSelection',
]

/** The extras or the step without such a choice, for a workspace with another library. */
export function withoutDynamicSelection<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !LIBRARY_CHOICES.includes(name))) as T
}

interface SelectionsToMerge {
  inheritedSelection?: StoredSelection
  localSelection?: StoredSelection
  /** The chat's own choice stands alone. */
  localSelectionOverridesInherited?: boolean
  additiveSelections?: StoredSelection[]
}

/** One selection that takes in what any of them does. */
export function mergeDynamicSelections(
  { inheritedSelection, localSelection, localSelectionOverridesInherited, additiveSelections = [] }: SelectionsToMerge,
): DynamicAttachmentSelection {
  const selections = [localSelectionOverridesInherited ? null : inheritedSelection, localSelection, ...additiveSelections].map(normalizeDynamicSelection)
  return {
    includeAllAttachments: selections.some(({ includeAllAttachments }) => includeAllAttachments),
    folderIds: [...new Set(selections.flatMap(({ folderIds }) => folderIds))],
  }
}

/** Which folders a split's model may search: those of its project, and those that were chosen for the split, or these alone. */
export function selectionOfSplit(split: { extras: ChatSplitExtras | null } | undefined, ofProject: StoredSelection): DynamicAttachmentSelection {
  return mergeDynamicSelections({
    inheritedSelection: ofProject,
    localSelection: split?.extras?.attachmentsStudioDynamicSelection,
    localSelectionOverridesInherited: split?.extras?.attachmentsStudioDynamicSelectionOverridesProject ?? false,
  })
}
