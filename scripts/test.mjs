import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildPages, installPackages, run } from './prepare.mjs'
import { ensureSystemPackages, FOR_TESTS } from './systemPackages.mjs'

ensureSystemPackages(FOR_TESTS)
installPackages()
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

console.log('Checking format, types, imports and tests …')
// Before the tests, many of which start a browser and the program and need the machine for themselves.
const outcomes = await Promise.all([
  check('format and lint', 'npm', ['run', '--silent', 'lint']),
  check('types', 'npm', ['run', '--silent', 'types']),
  check('imports', 'npm', ['run', '--silent', 'lint:imports']),
])
const exitCode = await new Promise((resolve) => {
  run('vitest', ['run', ...reporters, ...process.argv.slice(2)], { env: { TEST_COUNTS: countsFile } }).on('exit', resolve)
})

let passed = outcomes.filter(Boolean).length
let failed = outcomes.length - passed
try {
  const tests = JSON.parse(readFileSync(countsFile, 'utf8'))
  passed += tests.passed
  failed += Math.max(tests.failed, exitCode === 0 ? 0 : 1)
}
catch {
  failed += 1
}
rmSync(folder, { recursive: true, force: true })
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed > 0 ? 1 : 0)
