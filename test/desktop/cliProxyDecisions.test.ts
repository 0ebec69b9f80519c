import { expect, it } from 'vitest'
import { supportedServices } from '#main/engines/cliproxy/codingServices.ts'
import { findCLIProxyAsset } from '#main/engines/cliproxy/installCLIProxy.ts'
import { findDeviceCode, findVerificationAddress } from '#main/engines/cliproxy/signInOutput.ts'
import { findCodingService } from '#shared/engines/cliProxy.ts'

it.each([
  ['copilot', 'github-copilot'],
  ['Codex', 'openai'],
  ['anti gravity', 'antigravity'],
  ['Claude Code', 'claude'],
  ['google', 'gemini'],
  ['moonshot', 'kimi'],
  ['claude-code', undefined],
  ['constructor', undefined],
])('knows the service "%s" as %s', (name, service) => expect(findCodingService(name)).toBe(service))

it.each([
  ['  -claude-login\n\tSign in\n -login\n  --kimi-login\n', '7.3.8', 'claude gemini'],
  ['nothing', 'v6.9.25', 'claude openai gemini qwen iflow kimi antigravity'],
  ['nothing', '6.10.0', 'claude openai gemini kimi antigravity'],
  ['nothing', '7.2.20', 'claude openai kimi antigravity'],
  ['nothing', 'local', 'claude openai kimi antigravity'],
])('finds the services in the help "%s" of version %s', (help, version, services) => expect(supportedServices(help, version).join(' ')).toBe(services))

it.each([
  ['Please enter the code: abcd-1234', 'ABCD-1234'],
  ['Use the device code with your browser\nXY12-AB34\n', 'XY12-AB34'],
  ['Your code: ABCD-12', undefined],
])('finds in "%s" the code %s', (text, code) => expect(findDeviceCode(text)).toBe(code))

it.each([
  ['Help: https://a.example/help\nVisit https://github.com/login/device now', 'https://github.com/login/device'],
  ['http://localhost:1455/oauth\nhttps://b.example/start\n', 'https://b.example/start'],
  ['Visit https://b.example/oauth/auth', undefined],
])('finds in "%s" the page %s', (text, address) => expect(findVerificationAddress(text)).toBe(address))

it.each([
  ['linux', 'arm64', 'P_linux_aarch64.tar.gz'],
  ['darwin', 'arm64', 'P_DARWIN_arm64.tar.gz'],
  ['win32', 'x64', 'P_windows_amd64.zip'],
  ['linux', 'riscv64', undefined],
])('takes for %s on %s the file %s', (platform, arch, file) => {
  const names = ['P_linux_amd64_plain.tar.gz', 'P_linux_aarch64.tar.gz', 'P_windows_amd64.tar.gz', 'P_windows_amd64.zip', 'P_DARWIN_arm64.tar.gz']
  expect(findCLIProxyAsset(names.map(name => ({ name, browser_download_url: '' })), { platform, arch })?.name).toBe(file)
})
