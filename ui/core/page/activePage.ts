import { ACTIVE_PAGE_CHANNELS, APP_LIFECYCLE_IPC_CHANNELS } from '#shared/channels/shell.ts'
import { t } from '../i18n/i18n.ts'
import { useAppToast } from '../notices/toast.ts'
import { enterInBrowser, giveWayInBrowser } from './browserPage.ts'
import { useAppRefresh } from './useAppRefresh.ts'

/** "elsewhere": another page is in use. "refused": the program was started anew and asks for another key. */
type Admission = 'active' | 'elsewhere' | 'refused'

/** The program is used in one page at a time; this asks for it to be this one. */
export async function enterProgram({ takesOver }: { takesOver: boolean }): Promise<Admission> {
  const { desktopApi } = globalThis
  if (!desktopApi)
    return await enterInBrowser({ takesOver }) ? 'active' : 'elsewhere'
  try {
    return await desktopApi.sendAndReceive(ACTIVE_PAGE_CHANNELS.TAKE, { takesOver }) ? 'active' : 'elsewhere'
  }
  catch (error) {
    if ((error as Error).name === 'NotAllowedError')
      return 'refused'
    throw error
  }
}

/** The browser may ask about unsaved work. A user who stays for that learns why the page is dead, and can copy the text. */
function giveWay(): void {
  useAppToast().add({ severity: 'warn', summary: t('connection.elsewhere') })
  location.reload()
}

/** Reloads the page when another one has taken over, and when the program comes back from a restart. */
export function listenForSuccessors(): void {
  const { desktopApi } = globalThis
  if (!desktopApi)
    return giveWayInBrowser()
  let hasRested = false
  desktopApi.on(APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT, () => { hasRested = true })
  desktopApi.on(ACTIVE_PAGE_CHANNELS.LOST, giveWay)
  desktopApi.on('desktopConnectionChanged', async (_, { isOpen }) => {
    const admission = isOpen && await enterProgram({ takesOver: false })
    if (isOpen && hasRested)
      useAppRefresh().refresh()
    else if (admission === 'elsewhere')
      giveWay()
    else if (admission === 'refused')
      location.reload()
  })
}
