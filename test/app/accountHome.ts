import type { Page } from 'playwright-core'
import type { StandIn } from '#test/world/standIn.ts'
import { once } from 'node:events'
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MEMBER } from '#test/world/accountService.ts'
import { spawnProgram } from './startProgram.ts'

const WEB_APP = 'https://app.northwind.test'

/** What a program needs to let its user sign in at the service. */
export async function prepareAccount(home: string, service: StandIn): Promise<Record<string, string>> {
  // The real `xdg-mime` would register the program for the whole user account.
  const tools = join(home, 'tools')
  await mkdir(tools)
  await writeFile(join(tools, 'xdg-mime'), '#!/bin/sh\n')
  await chmod(join(tools, 'xdg-mime'), 0o755)
  return {
    PATH: `${tools}:${process.env.PATH}`,
    XDG_DATA_HOME: join(home, 'share'),
    ZIDEZAREZI_ADDRESS_ACCOUNT_API: `${service.address}/api`,
    ZIDEZAREZI_ADDRESS_WEB_APP: WEB_APP,
  }
}

/** Does what browser and system do once the page has begun a sign-in: they bring the answer to the program that runs. */
export async function signIn(page: Page, { home, env, service, email = MEMBER }: { home: string, env: Record<string, string>, service: StandIn, email?: string }): Promise<void> {
  const address = await page.evaluate(payload => desktopApi!.doSsoLogin(payload), { issuerUrl: `${service.address}/oidc`, clientId: 'vorn', loginEmail: email })
  const { headers } = await fetch(address, { redirect: 'manual' })
  const launched = spawnProgram({ home, env, args: [headers.get('location')!.replace(WEB_APP, 'vorn:/')] })
  await once(launched, 'exit')
}
