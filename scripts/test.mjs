import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildPages, installPackages, run } from './prepare.mjs'
import { ensureSystemPackages, FOR_TESTS } from './systemPackages.mjs'

installPackages()
ensureSystemPackages(FOR_TESTS)
buildPages()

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

const reports = mkdtempSync(join(tmpdir(), 'zidezarezi-report-'))
const reportFile = join(reports, 'tests.json')

console.log('Checking format, types, imports and tests …')
const checks = Promise.all([
  check('format and lint', 'npm', ['run', '--silent', 'lint']),
  check('types', 'npm', ['run', '--silent', 'types']),
  check('imports', 'npm', ['run', '--silent', 'lint:imports']),
])
const exitCode = await new Promise((resolve) => {
  run('vitest', ['run', '--reporter=dot', '--reporter=json', `--outputFile.json=${reportFile}`, ...process.argv.slice(2)]).on('exit', resolve)
})
const outcomes = await checks

let passed = outcomes.filter(Boolean).length
let failed = outcomes.length - passed
try {
  const report = JSON.parse(readFileSync(reportFile, 'utf8'))
  passed += report.numPassedTests
  // A file that breaks off before its tests counts as one of them.
  failed += Math.max(report.numFailedTests, exitCode === 0 ? 0 : 1)
}
catch {
  failed += 1
}
rmSync(reports, { recursive: true, force: true })
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed > 0 ? 1 : 0)
