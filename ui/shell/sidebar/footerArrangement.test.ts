/*
 * Checks how stored footer wells are fitted to the known ids, and how a dragged list is completed
 * with ids that are not shown.
 */
import { describe, expect, it } from 'vitest'
import { fitArrangement, keepUnshown } from './footerArrangement.ts'

const ids = ['knowledge-stack', 'prompts-studio', 'persona', 'toolbox', 'settings']

describe('the arrangement of the footer', () => {
  // In the fourth case 7 and the second "persona" go, while the unknown "foo" stays in front.
  // "settings" is in neither well there, so it is added last, as the last of the known ids.
  it.each([
    ['gets new areas before the settings', ['settings', 'toolbox'], ['persona'], 'knowledge-stack prompts-studio settings toolbox | persona'],
    ['gets them at the end when the settings are folded away', ['toolbox'], ['settings'], 'toolbox knowledge-stack prompts-studio persona | settings'],
    ['keeps an area that is in both wells folded away', ids, ['toolbox'], 'knowledge-stack prompts-studio persona settings | toolbox'],
    ['drops what is no area, and repetitions, but not those of another version', ['foo', 7, 'persona', 'persona'], [], 'foo persona knowledge-stack prompts-studio toolbox settings | '],
    ['reads something else than a list as an empty one', { 0: 'toolbox' }, null, 'knowledge-stack prompts-studio persona toolbox settings | '],
  ])('%s', (_, visible, hidden, expected) => {
    const fitted = fitArrangement({ visible, hidden }, ids)
    expect(`${fitted.visible.join(' ')} | ${fitted.hidden.join(' ')}`).toBe(expected)
  })

  it('keeps areas that only the desktop shows in their well when the others are dragged', () => {
    const shown = ['prompts-studio', 'persona', 'toolbox', 'settings']
    // "knowledge-stack" is not among the shown ids, so it is appended. "toolbox" is shown but was
    // not dragged into this list, so it has left the well.
    expect(keepUnshown(['settings', 'persona'], ['knowledge-stack', 'persona', 'toolbox', 'settings'], shown)).toEqual(['settings', 'persona', 'knowledge-stack'])
  })
})
