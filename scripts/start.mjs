import { basename, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { findNewerReleases, hasRun } from './releases.mjs'
import { runProgram } from './runProgram.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))

/** Each release brings what starts it. One that fails at its very first start leaves the place to the version before. */
async function runNewest(restarted) {
  for (const release of findNewerReleases(root)) {
    try {
      const { runProgram } = await import(pathToFileURL(join(release, 'scripts', 'runProgram.mjs')).href)
      const outcome = await runProgram(restarted)
      if (outcome.code === 0 || hasRun(release))
        return outcome
    }
    catch (error) {
      if (hasRun(release))
        throw error
      console.log(error.message)
    }
    console.log(`Version ${basename(release)} does not start here. The one before takes its place.`)
  }
  return runProgram(restarted)
}

/** Again when the program asks for that: so it stays in this terminal, and open pages find it again. */
let outcome
do
  outcome = await runNewest(outcome?.restart)
while (outcome.restart)
process.exit(outcome.code)
