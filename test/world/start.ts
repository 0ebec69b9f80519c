/*
 * Starts a set of local servers in one process and prints where each can be reached. The calls in
 * the table run while the object is built, so the servers start side by side; the loop then waits
 * for each promise in turn. Each has a fixed port of its own, so an address stays the same from
 * one run to the next, and a new entry needs a port that is still free. The account service is
 * given the address of the OpenAI compatible server, so port 18080 stands in two places that must
 * agree.
 */
import { startAccountService } from './accountService.ts'
import { startAnthropic } from './anthropic.ts'
import { startBedrock } from './bedrock.ts'
import { startEngineReleases } from './engineReleases.ts'
import { startGemini } from './gemini.ts'
import { startGitHub } from './gitHub.ts'
import { startHalyx } from './halyx.ts'
import { startLmStudio } from './lmStudio.ts'
import { startOllama } from './ollama.ts'
import { startOllamaLibrary } from './ollamaLibrary.ts'
import { startOpenAICompatible } from './openaiCompatible.ts'
import { startOpenAIResponses } from './openaiResponses.ts'
import { startOpenRouter } from './openRouter.ts'
import { modelIds } from './replies.ts'
import { startResultPages } from './resultPages.ts'
import { startJinaReader, startReranker, startSearchService } from './searchServices.ts'
import { TUNNEL_PROJECT, tunnelBuild } from './tunnelBuild.ts'
import { startVideoQueue } from './videoQueue.ts'
import { startWebPages } from './webPages.ts'
import { startXai } from './xai.ts'
import { startYouTube } from './youTube.ts'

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
  'xAI (address + /v1)': startXai({ port: 18105 }),
  'Queue of videos (address)': startVideoQueue({ port: 18106 }),
  'Videos (ZIDEZAREZI_ADDRESS_YOU_TUBE)': startYouTube({ port: 18088 }),
  'Google result pages (ZIDEZAREZI_ADDRESS_GOOGLE_SEARCH)': startResultPages('google', { port: 18089 }),
  'Brave result pages (ZIDEZAREZI_ADDRESS_BRAVE_SEARCH)': startResultPages('brave', { port: 18090 }),
  'Ecosia result pages (ZIDEZAREZI_ADDRESS_ECOSIA_SEARCH)': startResultPages('ecosia', { port: 18091 }),
  'Web pages (address + /diet/article)': startWebPages({ port: 18092 }),
  'Tavily (ZIDEZAREZI_ADDRESS_TAVILY_API)': startSearchService('tavily', { port: 18093 }),
  'Exa (ZIDEZAREZI_ADDRESS_EXA_API)': startSearchService('exa', { port: 18094 }),
  'Google Custom Search (ZIDEZAREZI_ADDRESS_GOOGLE_SEARCH_API)': startSearchService('google', { port: 18095 }),
  'Brave Search API (ZIDEZAREZI_ADDRESS_BRAVE_SEARCH_API)': startSearchService('brave', { port: 18096 }),
  'Ollama web search (ZIDEZAREZI_ADDRESS_OLLAMA_CLOUD)': startSearchService('ollama', { port: 18097 }),
  'Jina search (ZIDEZAREZI_ADDRESS_JINA_SEARCH)': startSearchService('jina', { port: 18098 }),
  'Jina reader (ZIDEZAREZI_ADDRESS_JINA_READER)': startJinaReader({ port: 18099 }),
  'Jina reranker (ZIDEZAREZI_ADDRESS_JINA_API)': startReranker({ port: 18101 }),
  'SearXNG (endpoint: address)': startSearchService('searXng', { port: 18100 }),
  'Ollama library (ZIDEZAREZI_ADDRESS_OLLAMA_LIBRARY)': startOllamaLibrary({ port: 18103 }),
  'Vorn Halyx, which agrees to every pairing after three seconds': startHalyx({ port: 47300, agreesAfterMs: 3000 }),
  'Account service (ZIDEZAREZI_ADDRESS_ACCOUNT_API: address + /api, …_WEB_APP: address + /app). Sign in as ada@northwind.test or mira@northwind.test at address + /oidc': startAccountService({ port: 18107, modelsAddress: 'http://127.0.0.1:18080' }),
  'GitHub (ZIDEZAREZI_ADDRESS_GIT_HUB_API and …_GIT_HUB_FILES)': startGitHub({ port: 18102 }),
  [`Tunnel program (ZIDEZAREZI_ADDRESS_TUNNEL_PROGRAM: address + /repos/${TUNNEL_PROJECT}/releases/latest)`]: startEngineReleases({ [TUNNEL_PROJECT]: [tunnelBuild('leads-nowhere')] }, 18108),
}

// The names are plain strings, so the entries come out in the order in which they are written,
// whichever server is ready first.
for (const [name, starting] of Object.entries(standIns)) {
  // Only the address is taken and stop is not called, since the servers run until the process
  // ends. A start that rejects is not caught here, so it ends the program before the last line is
  // printed.
  const { address } = await starting
  // What a name says in brackets, such as /v1, is not part of the printed address and has to be
  // added by hand.
  console.log(`${address}  ${name}`)
}
// Reached only when every start has succeeded, so this line also shows that all is ready. The open
// servers keep the process alive after it.
console.log(`Models: ${modelIds.join(', ')}. Ctrl+C ends them.`)
