/*
 * Holds the blocks that the menu offers, and finds those that fit what was typed. Each entry has
 * an action that changes the editor at its selection; labels are looked up during the search,
 * which compares the query with them. The actions count on the typed command being gone already.
 */
import type { Editor } from '@tiptap/core'
import { t } from '#ui/core/i18n/i18n.ts'
import { EMPTY_TABLE } from './tables.ts'

export interface ForgeSlashCommand { name: string, label: string, icon: string, aliases?: string[], action: (editor: Editor) => unknown }
export interface ForgeSlashCommandGroup { title: string, commands: ForgeSlashCommand[] }

/** Replaces the command's line, and puts the caret into the first cell. */
function insertTable(editor: Editor): boolean {
  // In an empty line the table takes the paragraph's place, one before `from`. With `from` at 1,
  // the table opens at 0, its row at 1 and its cell at 2, so the caret goes to 3.
  const { from } = editor.state.selection
  return editor.chain().insertContent(EMPTY_TABLE).setTextSelection(from + 2).run()
}

function heading(level: 1 | 2 | 3) {
  return {
    name: `heading${level}`,
    icon: `tabler:h-${level}`,
    aliases: [`h${level}`],
    action: (editor: Editor) => editor.commands.setHeading({ level }),
  }
}

const GROUPS: { title: string, commands: Omit<ForgeSlashCommand, 'label'>[] }[] = [
  {
    title: 'title',
    commands: [{
      name: 'forgeWriter',
      icon: 'IconForgeWrite',
      aliases: ['ai', 'ask'],
      action: editor => editor.commands.insertContent({ type: 'forgeWriter' }),
    }],
  },
  {
    title: 'texts',
    commands: [
      { name: 'paragraph', icon: 'tabler:pilcrow', aliases: ['p'], action: editor => editor.commands.setParagraph() },
      heading(1),
      heading(2),
      heading(3),
      { name: 'blockQuote', icon: 'tabler:blockquote', aliases: ['quote'], action: editor => editor.commands.setBlockquote() },
      { name: 'codeBlock', icon: 'tabler:code', action: editor => editor.commands.setCodeBlock() },
      {
        name: 'details',
        icon: 'tabler:fold',
        aliases: ['toggle'],
        action: editor => editor.chain().setDetails().updateAttributes('details', { open: true }).run(),
      },
      { name: 'table', icon: 'tabler:table', action: insertTable },
      { name: 'divider', icon: 'tabler:separator-horizontal', aliases: ['hr'], action: editor => editor.commands.setHorizontalRule() },
    ],
  },
  {
    title: 'lists',
    commands: [
      { name: 'bulletList', icon: 'tabler:list', aliases: ['ul'], action: editor => editor.commands.toggleBulletList() },
      { name: 'numberedList', icon: 'tabler:list-numbers', aliases: ['ol'], action: editor => editor.commands.toggleOrderedList() },
      {
        name: 'taskList',
        icon: 'tabler:list-check',
        aliases: ['todo'],
        // A task list is a bullet list whose items are marked as tasks. In one chain, both changes
        // are a single transaction.
        action: editor => editor.chain().toggleBulletList().updateAttributes('listItem', { isTask: true }).run(),
      },
    ],
  },
]

const normal = (text: string) => text.trim().toLocaleLowerCase()

/** What "/" offers for the letters after it. */
export function findSlashCommands(query: string): ForgeSlashCommandGroup[] {
  // An empty query is part of every label and so finds all commands. Labels match on any part,
  // aliases only as a whole: "h1" finds a heading by its alias, "h" does not.
  const wanted = normal(query)
  return GROUPS
    .map(({ title, commands }) => ({
      title: t(`forge.${title}`),
      commands: commands.map(command => ({ ...command, label: t(`forge.${command.name}`) })).filter(({ label, aliases }) =>
        normal(label).includes(wanted) || aliases?.includes(wanted),
      ),
    }))
    .filter(({ commands }) => commands.length > 0)
}
