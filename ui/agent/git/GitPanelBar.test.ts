// @vitest-environment happy-dom
import type { FolderChanges } from './useFolderChanges.ts'
import Checkbox from '@nuxt/ui/components/Checkbox.vue'
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { ref } from 'vue'
import GitPanelBar from './GitPanelBar.vue'

const staged = { hasStagedChanges: true, hasUnstagedChanges: false }
const unstaged = { hasStagedChanges: false, hasUnstagedChanges: true }
/**
 * A conflict also counts as unstaged, so it keeps the box from being fully ticked.
 */
const conflict = { ...unstaged, isConflicted: true }

// Conflicts count for the tick but not for what a click can stage. A staged file beside a conflict
// gives 'indeterminate' and a disabled box; one more unstaged plain file enables it.
it.each([
  ['every file is staged', [staged, staged], { modelValue: true, disabled: false }],
  ['the same in a merge, whose conflicts may lie outside the folder', [staged, staged], { modelValue: true, disabled: true }, true],
  ['a file is left in a merge', [staged, unstaged], { modelValue: 'indeterminate', disabled: false }, true],
  ['the other side of a merge is staged, which must stay so', [staged, conflict], { modelValue: 'indeterminate', disabled: true }],
  ['a plain file is left beside a conflict', [staged, unstaged, conflict], { modelValue: 'indeterminate', disabled: false }],
  ['no file is staged', [unstaged, conflict], { modelValue: false, disabled: false }],
])('offers to stage all or none: %s', (_, files, box, isMerging = false) => {
  // The presence of the key decides here, not its value, so a plain file must not carry
  // isConflicted at all.
  const plainFiles = files.filter(file => !('isConflicted' in file))
  // The cast hides that only these three refs exist. Whatever else the bar comes to read from
  // changes has to be added here.
  const changes = { files: ref(files), plainFiles: ref(plainFiles), status: ref({ isMerging }) } as unknown as FolderChanges
  // Children are stubbed, so the expectations look at the props the bar passes to its Checkbox,
  // not at rendered markup.
  const bar = mount(GitPanelBar, {
    props: { changes, items: [], isMaximized: false, isListOpen: true },
    global: { mocks: { $t: String }, directives: { hint: {} } },
    shallow: true,
  })
  expect(bar.getComponent(Checkbox).props()).toMatchObject(box)
})
