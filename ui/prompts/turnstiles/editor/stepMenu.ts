/*
 * Builds the menu for inserting a step, where a click hands the chosen kind to `choose`.
 */
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { StepKind } from '../../steps/stepKinds.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { answerOf } from '#ui/core/room.ts'
import { STEP_KINDS } from '../../steps/stepKinds.ts'

/** What can be put into a turnstile, each group under a line of its own. */
export function stepMenu(choose: (kind: StepKind) => unknown): MenuItem[] {
  // 'loopEnd' is not offered, because `newSteps` makes it together with its start.
  const groups: StepKind[][] = [
    ['message', 'c', 'r'],
    ...answerOf('personaPicker') ? [['persona'] as StepKind[]] : [],
    ['cs', 'css'],
    ['if'],
    ['loopStart'],
    ['checkpoint'],
  ]
  // The first group has place 0, which is falsy, so no line stands above it.
  return groups.flatMap((kinds, place) => [
    ...place ? [{ separator: true }] : [],
    ...kinds.map(kind => ({ label: t(`turnstileEditor.insert.${kind}`), icon: STEP_KINDS[kind].icon, command: () => choose(kind) })),
  ])
}
