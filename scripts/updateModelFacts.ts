/**
 * Writes what the program knows of the vendors' models by itself: purposes and reasoning efforts from the catalogues
 * inside the installed provider packages, sizes and prices from the price list. Run it after an update of either.
 */
import type { ModelInfo, ModelPrice, Provider } from '@pydantic/genai-prices'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findProvider } from '@pydantic/genai-prices'
import { createJiti } from 'jiti'

/**
 * Reading and writing start from here, so the script works from any current folder.
 */
const root = join(import.meta.dirname, '..')
/**
 * Loads the catalogues, which are TypeScript sources inside the packages.
 */
const packages = createJiti(import.meta.url)

/**
 * Only a plain true counts as support when purposes are chosen; "unknown" and a condition do not.
 * The one condition whose words are read is that for drawing.
 */
type Support = boolean | 'unknown' | { condition: string }

interface LanguageFacts {
  inputs: { image: Support }
  tools: { usage: Support }
  reasoning: { support: Support, efforts?: string[] }
}

/** An entry of a package's catalogue, as far as we read it. */
interface PackageEntry {
  discontinued?: boolean
  capabilities: Partial<Record<'language' | 'embedding' | 'image' | 'video', unknown>>
  providerOptions?: { language?: { responseModalities?: Support } }
  requestConfig?: { language?: { maxOutputTokens?: number } }
}

/** A model that servers still have, but that is no longer advertised. */
interface HiddenEntry { documented: boolean, reasoningEfforts?: string[] }

interface Vendor {
  /** The program's own id of the vendor. */
  id: string
  package: string
  /**
   * May differ from the package's name, as "xai" and "x-ai" do.
   */
  priceList: string
}

const vendors: Vendor[] = [
  { id: 'openai', package: 'openai', priceList: 'openai' },
  { id: 'anthropic', package: 'anthropic', priceList: 'anthropic' },
  { id: 'googleGenerative', package: 'google', priceList: 'google' },
  { id: 'deepseek', package: 'deepseek', priceList: 'deepseek' },
  { id: 'groq', package: 'groq', priceList: 'groq' },
  { id: 'xai', package: 'xai', priceList: 'x-ai' },
]
/** Models that their vendors have ended, which the packages do not say. */
const RETIRED = [
  ...['gemini-2.5-pro', 'gemini-2.5-flash', 'deepseek-v4-flash', 'grok-4-1-fast-reasoning', 'grok-4-1-fast-non-reasoning'],
  ...[
    'gemma2-9b-it',
    'llama3-70b-8192',
    'llama3-8b-8192',
    'mixtral-8x7b-32768',
    'qwen-qwq-32b',
    'qwen-2.5-32b',
    'deepseek-r1-distill-llama-70b',
    'deepseek-r1-distill-qwen-32b',
  ],
]
/** The last three sell the models of others. */
const PRICE_LISTS = [...vendors.map(({ priceList }) => priceList), 'azure', 'aws', 'openrouter']

/**
 * Keeps the signs of a name literal: "gemini-2.5" becomes "gemini-2\.5", which does not match
 * "gemini-235".
 */
const escape = (text: string) => text.replace(/[.*+?^${}()|[\]\\/]/g, '\\$&')

/** The names that a price counts for, as the source of a regular expression. */
function patternOf(match: ModelInfo['match']): string {
  // Alternatives are joined without brackets, so whoever builds them into a larger expression has
  // to group them, as the next branch does.
  if ('or' in match)
    return match.or.map(patternOf).join('|')
  // Each part becomes a lookahead from the start, so all must hold, in whatever order they occur:
  // a start "gpt-" and a content "mini" give ^(?=.*(?:^gpt-))(?=.*(?:mini)). Without the inner
  // group, ".*" would belong to the first alternative alone.
  if ('and' in match)
    return `^${match.and.map(part => `(?=.*(?:${patternOf(part)}))`).join('')}`
  if ('equals' in match)
    return `^${escape(match.equals)}$`
  if ('starts_with' in match)
    return `^${escape(match.starts_with)}`
  if ('ends_with' in match)
    return `${escape(match.ends_with)}$`
  // A ready expression is passed on unescaped.
  return 'contains' in match ? escape(match.contains) : match.regex
}

/**
 * Throws for an unknown list, so that a renamed one stops the run instead of quietly losing its
 * prices.
 */
function priceListOf(id: string): Provider {
  const provider = findProvider({ providerId: id })
  if (!provider)
    throw new Error(`The price list no longer knows ${id}`)
  return provider
}

function findPriced(list: string, modelId: string): ModelInfo | undefined {
  const { models } = priceListOf(list)
  // The exact id goes first, because the pattern of an earlier entry may match the same name.
  // Patterns ignore case.
  return models.find(({ id }) => id === modelId) ?? models.find(({ match }) => new RegExp(patternOf(match), 'i').test(modelId))
}

type Amounts = (number | null)[]

/** What is read, written, read from the cache, written into it and drawn, for a prompt that is longer than the limit. */
function amountsOf({ input_mtok, output_mtok, cache_read_mtok, cache_write_mtok, output_image_mtok }: ModelPrice, limit = 0): Amounts {
  // The last tier that starts at or below the limit counts, which needs tiers in rising order.
  // With a tier from 200000, the limit 0 gives the base price and the limit 200000 the tier's.
  const amounts = [input_mtok, output_mtok, cache_read_mtok, cache_write_mtok, output_image_mtok].map(price =>
    typeof price === 'object' ? price.tiers.findLast(({ start }) => start <= limit)?.price ?? price.base : price ?? null,
  )
  // Cuts unknown amounts off the end but keeps those in between, since the position tells what an
  // amount is for: [3, 15, null, 4, null] becomes [3, 15, null, 4]. With nothing known the list is
  // empty.
  return amounts.slice(0, amounts.findLastIndex(amount => amount !== null) + 1)
}

/** Some vendors take more for a very long prompt. */
function limitsOf(price: ModelPrice) {
  // Input and output may share a limit, hence the set. The numeric order matters, as the last step
  // that applies wins; sorted as text, 1000000 would come before 200000.
  return [...new Set(Object.values(price).flatMap(part => typeof part === 'object' ? part.tiers.map(({ start }) => start) : []))].sort((a, b) => a - b)
}

interface CurrentPrice { from?: string, between?: [string, string], price: ModelPrice }

/** Today's price, known future ones, and those for certain hours of the day. */
function currentPrices({ prices }: ModelInfo): CurrentPrice[] {
  if (!Array.isArray(prices))
    return [{ price: prices }]
  // ISO dates can be compared as text. The empty start of a price without a constraint sorts
  // before every date, so it counts from the beginning.
  const today = new Date().toISOString().slice(0, 10)
  const dated = prices.flatMap(({ constraint, prices: price }) =>
    !constraint ? [{ from: '', price }] : constraint.type === 'start_date' ? [{ from: constraint.start_date, price }] : [],
  )
  // Takes the last match, so it relies on the list naming later dates further down.
  const current = dated.findLast(({ from }) => from <= today)
  const hourly = prices.flatMap(({ constraint, prices: price }): CurrentPrice[] =>
    constraint?.type === 'time_of_date' ? [{ between: [constraint.start_time.slice(0, 5), constraint.end_time.slice(0, 5)], price }] : [],
  )
  // Today's price stands first and without a condition, which readPrices relies on. Where none
  // applies yet, the empty price yields no amounts.
  return [{ price: current?.price ?? {} }, ...dated.filter(({ from }) => from > today), ...hourly]
}

function readPrices(list: string) {
  return Object.fromEntries(
    priceListOf(list).models.flatMap((model) => {
      // Each price is spread into its base amounts and one step for each limit. The very first is
      // today's base and gives its bare amounts; the rest stay objects with their conditions. An
      // undefined "above" disappears when the line is turned into JSON.
      const [{ amounts }, ...steps] = currentPrices(model).flatMap(({ price, ...when }) =>
        [undefined, ...limitsOf(price)].map(above => ({ ...when, above, amounts: amountsOf(price, above) })),
      ) as [{ amounts: Amounts }, ...object[]]
      // Zero counts like a missing price here: a model that has neither an input nor an output
      // price is left out, even if other amounts are known.
      if (!amounts[0] && !amounts[1])
        return []
      const pattern = patternOf(model.match)
      // The pattern is written only where it matches more than the exact id. Being a string, it
      // can be told from the amounts behind it.
      return [[model.id, [...pattern === `^${escape(model.id)}$` ? [] : [pattern], ...amounts, ...steps]]]
    }),
  )
}

function nameOfWord(word: string): string {
  // Names such as "o3" keep their small letter.
  if (/^o\d/.test(word))
    return word
  return /^(?:gpt|oss|tts)$/.test(word) ? word.toUpperCase() : word.charAt(0).toUpperCase() + word.slice(1)
}

function nameOf(id: string): string {
  // Drops a maker before the slash and joins single digits to a version: "claude-opus-4-1" becomes
  // "Claude Opus 4.1", and "openai/gpt-oss-120b" becomes "GPT-OSS 120b". A longer number behind a
  // digit stays a word of its own.
  const words = id.split('/').at(-1)!.replace(/(?<=-\d)-(?=\d(?:-|$))/g, '.').split('-')
  return words.map(nameOfWord).join(' ').replace(/^GPT /, 'GPT-')
}

/** Some models draw in the middle of a conversation. */
function draws({ providerOptions }: PackageEntry): boolean {
  const modalities = providerOptions?.language?.responseModalities
  return typeof modalities === 'object' && /^supports image/i.test(modalities.condition)
}

function purposeOf(entry: PackageEntry): string | undefined {
  const language = entry.capabilities.language as LanguageFacts | undefined
  // Without language abilities the first of these kinds decides; with none of them the result is
  // undefined and the model is skipped.
  if (!language)
    return ['embedding', 'image', 'video'].find(purpose => purpose in entry.capabilities)
  const { inputs, tools, reasoning } = language
  // Listed efforts are enough, even where support is merely conditional.
  const thinks = reasoning.support === true || (reasoning.efforts?.length ?? 0) > 0
  return ['text', 'streaming', tools.usage === true && 'tools', inputs.image === true && 'vision', thinks && 'coding thinking', draws(entry) && 'image']
    .filter(Boolean)
    .join(' ')
}

async function readCatalogue(vendor: Vendor) {
  // The path leads straight to the package's source, so a package that moves or renames its
  // catalogue makes the import fail.
  const source = await packages.import<Record<string, Record<string, PackageEntry>> & { openaiModelDefinitions?: Record<string, HiddenEntry> }>(
    join(root, 'node_modules/@ai-sdk', vendor.package, 'src', `${vendor.package}-model-catalog.ts`),
  )
  const catalogue = source[`${vendor.package}ModelCatalog`]!
  const shown = Object.entries(catalogue).flatMap(([id, entry]) => {
    const purpose = purposeOf(entry)
    // Guard models only watch over conversations.
    if (!purpose || !id || /guard/.test(id))
      return []
    const priced = findPriced(vendor.priceList, id)
    const efforts = (entry.capabilities.language as LanguageFacts | undefined)?.reasoning.efforts
    // The price list's name is taken only from an entry with the very same id, since a pattern may
    // cover several models. Fields that are undefined, such as isRetired for a current model,
    // vanish in the JSON.
    return [{
      id,
      label: priced?.id === id && /^[A-Z]/.test(priced.name ?? '') ? priced.name : nameOf(id),
      purpose,
      efforts: efforts?.join(' ') || undefined,
      maxContextSize: priced?.context_window ?? findPriced('openrouter', `${vendor.priceList}/${id}`)?.context_window,
      maxOutputTokens: entry.requestConfig?.language?.maxOutputTokens,
      isRetired: entry.discontinued || RETIRED.includes(id) || undefined,
    }]
  })
  // Keeps undocumented models with known efforts, without the ids that end in a date. Packages
  // that export no such definitions add nothing.
  const hidden = Object.entries(source.openaiModelDefinitions ?? {}).filter(([id, { documented, reasoningEfforts }]) =>
    !documented && reasoningEfforts && !/-\d{4}-\d{2}-\d{2}$/.test(id),
  )
  return [
    ...shown,
    ...hidden.map(([id, { reasoningEfforts }]) => ({
      id,
      label: nameOf(id),
      purpose: 'text streaming tools coding thinking',
      efforts: reasoningEfforts!.join(' '),
      isRetired: true,
    })),
  ]
}

/**
 * Copied as it stands into the written file; write adds the equals sign and the entries.
 */
const CATALOGUE_TYPE = `/** A well-known model. Purposes and efforts are words with blanks between them; what is not certain is left out. */
export interface CatalogueModel {
  id: string
  label: string
  purpose: string
  efforts?: string
  maxContextSize?: number
  maxOutputTokens?: number
  /** No longer offered, but still known where a server has it. */
  isRetired?: boolean
}

export const modelCatalogue: Record<string, CatalogueModel[]>`

const PRICES_TYPE = `/**
 * US dollars for a million tokens: read, written, read from the prompt cache, written into it, drawn.
 * Before them stands the pattern of the names that the price counts for, when there are more than the key.
 * Behind them stands what counts instead from a day on, between two times of each day (UTC), or for prompts above a number
 * of tokens; the last that applies does.
 */
export type PriceLine = (string | number | null | PriceStep)[]
export interface PriceStep { from?: string, between?: [string, string], above?: number, amounts: (number | null)[] }

export const modelPrices: Record<string, Record<string, PriceLine>>`

/** One entry a line, so that an update shows what has changed. */
function write(file: string, declaration: string, groups: [name: string, lines: string[], brackets: string][]): void {
  // The two characters of the brackets are taken apart, so "[]" makes a group a list and "{}" a
  // record.
  const content = groups.map(([name, lines, [open, close]]) =>
    `  ${JSON.stringify(name)}: ${open}\n${lines.map(line => `    ${line},\n`).join('')}  ${close},\n`,
  )
  writeFileSync(join(root, 'registries', file), `// Written by scripts/updateModelFacts.ts.\n\n${declaration} = {\n${content.join('')}}\n`)
}

/**
 * The results keep the order of the vendors, so the position below finds the right catalogue.
 */
const catalogues = await Promise.all(vendors.map(readCatalogue))
write('modelCatalogue.ts', CATALOGUE_TYPE, vendors.map(({ id }, position) => [id, catalogues[position]!.map(model => JSON.stringify(model)), '[]']))
write(
  'modelPrices.ts',
  PRICES_TYPE,
  PRICE_LISTS.map(list => [list, Object.entries(readPrices(list)).map(([id, line]) => `${JSON.stringify(id)}: ${JSON.stringify(line)}`), '{}']),
)
