/*
 * Builds a large tree of sample nodes whose keys come from their positions, so they are unique and
 * the same on each call.
 */
import type { TreeNode } from '#ui/core/treeNodes.ts'
import { LONG_TEXT, MARKUP_TEXT, RTL_TEXT } from './difficultTexts.ts'

const FOLDERS = 100
const ITEMS = 99
/**
 * These label the first three prompts of the first folder; from the fourth on, the lookup is
 * undefined and "Prompt 1.4" follows.
 */
const difficultLabels = [LONG_TEXT, RTL_TEXT, MARKUP_TEXT]

/** 10,000 nodes: a hundred folders with their prompts. */
export function makeNodes(): TreeNode[] {
  return Array.from({ length: FOLDERS }, (_, folder) => ({
    key: `f${folder}`,
    type: 'folder',
    label: `Folder ${folder + 1}`,
    children: Array.from({ length: ITEMS }, (_, item) => ({
      key: `f${folder}-${item}`,
      type: 'prompt',
      label: (folder === 0 && difficultLabels[item]) || `Prompt ${folder + 1}.${item + 1}`,
    })),
  }))
}
