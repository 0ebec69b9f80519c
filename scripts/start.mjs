import { basename, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { findNewerReleases, hasRun } from './releases.mjs'
import { greetRunningProgram } from './runningProgram.mjs'
import { runProgram } from './runProgram.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))

/** Each release brings what starts it. */
async function runRelease(release, restarted) {
  try {
    const { runProgram } = await import(pathToFileURL(join(release, 'scripts', 'runProgram.mjs')).href)
    return await runProgram(restarted)
  }
  catch (error) {
    console.log(error.message)
    return { code: 1 }
  }
}

/** Any version may be running: a new start then only says so. */
async function isOpen() {
  const greetings = await Promise.all([root, ...findNewerReleases(root)].map(greetRunningProgram))
  return greetings.some(greeting => greeting !== undefined)
}

/** If a release fails at its very first start, the version before starts instead. */
async function runNewest(restarted) {
  for (const release of findNewerReleases(root)) {
    const outcome = await runRelease(release, restarted)
    const hasFailed = outcome.code !== 0 && !outcome.restart
    if (hasFailed && !hasRun(release)) {
      console.log(`Version ${basename(release)} does not start here. The one before takes its place.`)
      continue
    }
    // Also said when the user has ended a first start that never got anywhere.
    if (hasFailed || !(hasRun(release) || await isOpen()))
      console.log(`If version ${basename(release)} does not start, delete ${release}: the version before then takes its place.`)
    return outcome
  }
  return runProgram(restarted)
}

/** Starts anew when the program asks for it: it keeps this terminal, and open pages find it again. */
let outcome
do
  outcome = await runNewest(outcome?.restart)
while (outcome.restart)
process.exit(outcome.code)
