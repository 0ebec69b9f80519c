import { globSync, readFileSync } from 'node:fs'
import { expect, it } from 'vitest'

// An icon that is missing in its set is drawn as nothing, without an error.
it.each(['tabler', 'ph', 'file-icons', 'simple-icons', 'svg-spinners'])('names only icons that are in the set %s', (prefix) => {
  const { icons, aliases = {} } = JSON.parse(readFileSync(`node_modules/@iconify-json/${prefix}/icons.json`, 'utf8'))
  const named = globSync('{ui,shared,registries}/**/*.{vue,ts,json}')
    .flatMap(file => readFileSync(file, 'utf8').match(new RegExp(`(?<=['"\`]${prefix}:)[a-z0-9-]+(?=['"\`])`, 'g')) ?? [])
  expect(named.filter(name => !(name in icons) && !(name in aliases))).toEqual([])
})
