import { startOpenAICompatible } from './openaiCompatible.ts'

/** Starts every stand-in by hand, so that the program can be tried without an account. */
const standIns = {
  'OpenAI compatible (endpoint: address + /v1)': startOpenAICompatible({ port: 18080 }),
}

for (const [name, starting] of Object.entries(standIns)) {
  const { address } = await starting
  console.log(`${address}  ${name}`)
}
console.log('Models: m-ok, m-reason, m-tool, m-slow, m-error, m-markdown. Ctrl+C ends them.')
