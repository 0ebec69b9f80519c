/*
 * Turns the lists of rewrites and tones into menu items: rewrites stand at the top level with
 * icons, tones in a submenu without. An item's id also completes the key of its label, and is what
 * `run` gets when the item is chosen.
 */
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { ForgePromptId } from './forgePromptTexts.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { FORGE_REWRITES, FORGE_TONES } from './forgePromptTexts.ts'

const ICONS = {
  simplify: 'tabler:wand',
  fixSpellingAndGrammar: 'tabler:text-spellcheck',
  makeShorter: 'tabler:arrows-minimize',
  makeLonger: 'tabler:arrows-maximize',
  tldr: 'tabler:text-caption',
  emojify: 'tabler:mood-smile',
}

/** The rewrites that a model does, over a selection or over the whole document. */
export function buildForgePromptMenu(run: (id: ForgePromptId) => unknown): MenuItem[] {
  const item = (id: ForgePromptId, icon?: string): MenuItem => ({ id, label: t(`forge.prompts.${id}`), icon, command: () => void run(id) })
  return [
    ...FORGE_REWRITES.map(id => item(id, ICONS[id])),
    { label: t('forge.prompts.changeTone.title'), icon: 'tabler:speakerphone', items: FORGE_TONES.map(tone => item(`changeTone.${tone}`)) },
  ]
}
