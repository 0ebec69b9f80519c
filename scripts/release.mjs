/*
 * Builds the program and packs it as a signed release, or makes the key pair for signing when the
 * named file does not exist yet. Each step uses what the one before left on disk: the built pages
 * are among the copied parts, and the runtime packages are installed into that copy before
 * packRelease takes it. The copy in dist/release-files goes away at the end, the result stays in
 * dist/release.
 */
import { generateKeyPairSync } from 'node:crypto'
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { packRelease } from './packRelease.ts'
import { buildPages, installInto, installPackages, root } from './prepare.mjs'

/** All that runs. The sources of the pages stay behind. */
const PARTS = ['main', 'shared', 'registries', 'binaries', 'scripts', 'dist/ui', 'dist/bridge.js', 'package.json', 'package-lock.json', '.npmrc']

const [keyFile] = process.argv.slice(2)
if (!keyFile) {
  console.log('Name the file with your private key, or a new one to make a key: npm run release -- <file>')
  process.exit(1)
}
if (!existsSync(keyFile)) {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  writeFileSync(keyFile, privateKey.export({ format: 'pem', type: 'pkcs8' }), { mode: 0o600 })
  console.log(`Made a key. Keep ${keyFile} secret and put this into main/shell/updates/releaseKey.ts:`)
  console.log(publicKey.export({ format: 'der', type: 'spki' }).toString('base64'))
  process.exit()
}

await installPackages()
buildPages()
const folder = join(root, 'dist', 'release-files')
const output = join(root, 'dist', 'release')
// Leftovers of a run that broke off would otherwise be packed along, as copying only adds and
// overwrites.
rmSync(folder, { recursive: true, force: true })
for (const part of PARTS)
  cpSync(join(root, part), join(folder, part), { recursive: true, filter: path => !path.endsWith('.test.ts') })
console.log('Installing the packages that it takes along …')
if (await installInto(folder, '--omit=dev') !== 0)
  process.exit(1)
// Without this file the folder counts as a release, which installs nothing.
rmSync(join(folder, 'package-lock.json'))
console.log('Packing …')
await packRelease({ folder, output, privateKey: readFileSync(keyFile, 'utf8') })
rmSync(folder, { recursive: true, force: true })
console.log(`Copy what lies in ${output} to the server that "assets" in shared/addresses.ts names.`)
