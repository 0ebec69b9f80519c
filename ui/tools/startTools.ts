/*
 * Runs the tools part's start-up work. In the desktop app it hands over the login texts, asks
 * about open logins on each focus and has the servers of deleted tools ended. Everywhere it
 * forgets the logins of deleted tools, and it registers all this before the store's start is
 * awaited.
 */
import { onDeleted } from '#ui/core/deletions.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { useToolsStore } from './library/toolsStore.ts'
import { usePelloreStore } from './servers/pelloreStore.ts'
import { checkOpenLogins, forgetLogins, tellLoginTexts } from './servers/toolLogins.ts'

/** Once per page: finds out whether tools can run, and follows the logins of their servers. */
export async function startTools(): Promise<void> {
  const library = useToolsStore()
  if (isRunningAsApp) {
    tellLoginTexts()
    window.addEventListener('focus', () => void checkOpenLogins(library.tools))
    for (const kind of ['tool', 'toolset'] as const)
      onDeleted(kind, ids => requireDesktopApi().send('tools:endServersOf', ids))
  }
  // `forgetLogins` needs the `toolId` and address of each tool, so the bare ids are turned back
  // into rows here.
  onDeleted('tool', ids => forgetLogins(library.tools.filter(({ id }) => ids.includes(id)), library.tools.filter(({ id }) => !ids.includes(id))))
  await usePelloreStore().start()
}
