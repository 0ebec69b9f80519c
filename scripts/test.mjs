import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildPages, installPackages, run } from './prepare.mjs'
import { ensureSystemPackages, FOR_TESTS } from './systemPackages.mjs'

ensureSystemPackages(FOR_TESTS)
await installPackages()
buildPages()

const isTerminal = process.stdout.isTTY
if (!isTerminal) {
  delete process.env.FORCE_COLOR
  process.env.NO_COLOR = '1'
}

/** Runs a check in the background; what it prints is shown once it has ended. */
function check(name, command, args) {
  return new Promise((resolve) => {
    const child = run(command, args, { stdio: ['ignore', 'pipe', 'pipe'] })
    let output = ''
    child.stdout.on('data', text => output += text)
    child.stderr.on('data', text => output += text)
    child.on('exit', (code) => {
      console.log(`${code === 0 ? '✓' : '✗'} ${name}${code === 0 ? '' : `\n${output}`}`)
      resolve(code === 0)
    })
  })
}

const folder = mkdtempSync(join(tmpdir(), 'zidezarezi-tests-'))
const countsFile = join(folder, 'counts.json')
const reporters = ['--reporter=./scripts/testReporter.ts', ...isTerminal ? ['--reporter=dot'] : []]

/** Answers the counts of the reporter; nothing when the run broke off. */
async function runTests(args) {
  rmSync(countsFile, { force: true })
  const exitCode = await new Promise(resolve => run('vitest', ['run', ...reporters, ...args], { env: { TEST_COUNTS: countsFile, TEST_FOLDER: folder } }).on('exit', resolve))
  if (!existsSync(countsFile))
    return
  const counts = JSON.parse(readFileSync(countsFile, 'utf8'))
  const hasFailed = counts.unhandled > 0 || Object.values(counts.files).some(({ failed }) => failed.length > 0)
  return exitCode === 0 || hasFailed ? counts : undefined
}

/** Tests that start processes and browsers; on a busy machine one of them may fail for want of time. */
const startsProcesses = file => /^(?:test\/(?:app|desktop)|main\/(?:agents|host))\//.test(file)

/** Tries failed tests once more with nothing else running, and names those that pass then. */
async function tryAgain({ files }) {
  const failed = Object.keys(files).filter(file => startsProcesses(file) && files[file].failed.length > 0)
  if (failed.length === 0)
    return
  console.log(`Trying once more: ${failed.join(', ')} …`)
  const second = await runTests([...failed, '--maxWorkers=1'])
  // Where the second run broke off, the first one counts.
  for (const file of failed.filter(file => second?.files[file])) {
    const again = second.files[file]
    files[file].failed.filter(name => !again.failed.includes(name)).forEach(name => console.log(`↻ ${file} ${name}: passed at the second try`))
    files[file] = again
  }
}

/** These checks run before the tests, many of which start a browser and the program and need the machine for themselves. */
function checkProject() {
  console.log('Checking format, types, imports and tests …')
  return Promise.all([
    check('format and lint', 'npm', ['run', '--silent', 'lint']),
    check('types', 'npm', ['run', '--silent', 'types']),
    check('imports', 'npm', ['run', '--silent', 'lint:imports']),
  ])
}

const given = process.argv.slice(2)
const words = given.filter(word => !word.startsWith('-'))
if (words.length > 0)
  console.log(`Running only the tests that these words choose: ${words.join(' ')}`)
const outcomes = words.length > 0 ? [] : await checkProject()
const counts = await runTests(given)
if (counts)
  await tryAgain(counts)
rmSync(folder, { recursive: true, force: true })

const files = Object.values(counts?.files ?? {})
const passed = outcomes.filter(Boolean).length + files.reduce((sum, file) => sum + file.passed, 0)
const failed = outcomes.filter(isGood => !isGood).length + (counts ? counts.unhandled + files.reduce((sum, file) => sum + file.failed.length, 0) : 1)
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed > 0 ? 1 : 0)
