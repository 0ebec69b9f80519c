import { startAnthropic } from './anthropic.ts'
import { startBedrock } from './bedrock.ts'
import { startGemini } from './gemini.ts'
import { startLmStudio } from './lmStudio.ts'
import { startOllama } from './ollama.ts'
import { startOpenAICompatible } from './openaiCompatible.ts'
import { startOpenAIResponses } from './openaiResponses.ts'
import { startOpenRouter } from './openRouter.ts'

/** Starts every stand-in by hand, so that the program can be tried without an account. */
const standIns = {
  'OpenAI compatible (endpoint: address + /v1)': startOpenAICompatible({ port: 18080 }),
  'OpenAI responses (address + /v1)': startOpenAIResponses({ port: 18081 }),
  'Anthropic (address + /v1)': startAnthropic({ port: 18082 }),
  'Gemini (address + /v1beta)': startGemini({ port: 18083 }),
  'Amazon Bedrock (address)': startBedrock({ port: 18084 }),
  'Ollama (address)': startOllama({ port: 18085 }),
  'LM Studio (address + /api/v1)': startLmStudio({ port: 18086 }),
  'OpenRouter (address + /api/v1)': startOpenRouter({ port: 18087 }),
}

for (const [name, starting] of Object.entries(standIns)) {
  const { address } = await starting
  console.log(`${address}  ${name}`)
}
console.log('Models: m-ok, m-reason, m-tool, m-slow, m-error, m-markdown. Ctrl+C ends them.')
