/**
 * Describes HTTP lookups that can feed live data into a chat, and lists the ready-made ones as
 * plain data; nothing here sends a request. An entry joins a URL, which may hold placeholders,
 * with a snippet of JavaScript that turns the parsed reply into a short text. Its mode in extras
 * decides the rest of its form: the "pull" entries have placeholders in the URL and no prompt,
 * while the "push" entries have a fixed URL, since nobody fills in values for them, and a prompt
 * that introduces the data.
 */
export interface RegistryLiveContext {
  name: string
  /**
   * An open string, so a misspelt value passes the type check. The entries below all use
   * 'httpEndpoint', and the payload is shaped for that kind.
   */
  type: string
  notes?: string
  /**
   * Set on the "push" entries, whose data arrives without having been asked for and so needs a
   * sentence saying what it is. The "pull" entries leave it out.
   */
  prompt?: string
  /**
   * A placeholder in the URL is a name, a colon and a quoted hint, such as {currency:'Currency
   * code such as EUR'}; a hint may itself contain commas and double quotes, as the one for Weather
   * does. The processingFunction is the body of a function that reads `data` and must return its
   * text. It sits in single quotes, so a `${title}` inside it stays source text when this module
   * loads, and a line break for the inner code has to be written as \\n.
   */
  payload: { url: string, method?: 'get' | 'post', headers?: Record<string, string> | null, body?: string | null, processingFunction?: string | null }
  tags?: string[]
  /**
   * Holds the mode, 'pull' or 'push'. Because the values are unknown, a wrong mode is not caught
   * by the type check, and readers have to narrow the value before they use it.
   */
  extras?: Record<string, unknown>
}

/** Public addresses that need no account. "pull": the model asks for it; "push": it goes along with each prompt. */
export const builtInLiveContexts: RegistryLiveContext[] = [
  {
    name: 'Weather',
    type: 'httpEndpoint',
    notes: 'Current weather and the forecast for three days at a place.',
    tags: ['travel'],
    extras: { mode: 'pull' },
    payload: {
      url: 'https://wttr.in/{place:\'City, airport code or "latitude,longitude"\'}?format=j1',
      method: 'get',
      processingFunction: 'const { current_condition: [now], weather, nearest_area: [area] } = data\nreturn JSON.stringify({\n  place: area.areaName[0].value,\n  now: { celsius: now.temp_C, feelsLike: now.FeelsLikeC, sky: now.weatherDesc[0].value, windKmh: now.windspeedKmph, humidity: now.humidity },\n  days: weather.map(({ date, mintempC, maxtempC }) => ({ date, min: mintempC, max: maxtempC })),\n})',
    },
  },
  {
    name: 'Exchange Rates',
    type: 'httpEndpoint',
    notes: 'Reference rates of the European Central Bank.',
    tags: ['finance'],
    extras: { mode: 'pull' },
    payload: { url: 'https://api.frankfurter.dev/v1/latest?base={currency:\'Currency code such as EUR\'}', method: 'get', processingFunction: 'return JSON.stringify(data)' },
  },
  {
    name: 'Wikipedia Summary',
    type: 'httpEndpoint',
    notes: 'The introduction of an English Wikipedia article.',
    tags: ['research'],
    extras: { mode: 'pull' },
    payload: { url: 'https://en.wikipedia.org/api/rest_v1/page/summary/{title:\'Title of the article\'}', method: 'get', processingFunction: 'return `${data.title}\\n${data.extract}\\n${data.content_urls.desktop.page}`' },
  },
  {
    name: 'Hacker News Front Page',
    type: 'httpEndpoint',
    notes: 'What developers and founders talk about right now.',
    tags: ['news'],
    extras: { mode: 'push' },
    prompt: 'These are the stories on the front page of Hacker News, with points and comments. Use them where they help.',
    payload: { url: 'https://hn.algolia.com/api/v1/search?tags=front_page&hitsPerPage=30', method: 'get', processingFunction: 'return data.hits\n  .map(({ title, url, points, num_comments, objectID }) => `- ${title} (${points} points, ${num_comments} comments) ${url || \'https://news.ycombinator.com/item?id=\' + objectID}`)\n  .join(\'\\n\')' },
  },
  {
    name: 'Stack Overflow Questions',
    type: 'httpEndpoint',
    notes: 'Finds questions about programming and their accepted answers.',
    tags: ['dev'],
    extras: { mode: 'pull' },
    payload: { url: 'https://api.stackexchange.com/2.3/search/advanced?order=desc&sort=relevance&site=stackoverflow&pagesize=10&q={query:\'Words to look for\'}', method: 'get', processingFunction: 'return data.items\n  .map(({ title, link, score, is_answered }) => `- ${title} (score ${score}${is_answered ? \', answered\' : \'\'}) ${link}`)\n  .join(\'\\n\')' },
  },
  {
    name: 'Latest GitHub Release',
    type: 'httpEndpoint',
    notes: 'Version and notes of the newest release of a repository.',
    tags: ['dev'],
    extras: { mode: 'pull' },
    payload: { url: 'https://api.github.com/repos/{owner:\'User or organisation\'}/{repository:\'Name of the repository\'}/releases/latest', method: 'get', headers: { Accept: 'application/vnd.github+json' }, processingFunction: 'return `${data.name || data.tag_name} (${data.published_at})\\n${data.html_url}\\n\\n${data.body}`' },
  },
  {
    name: 'npm Package',
    type: 'httpEndpoint',
    notes: 'Newest version, description and dependencies of an npm package.',
    tags: ['dev'],
    extras: { mode: 'pull' },
    payload: { url: 'https://registry.npmjs.org/{name:\'Name of the package\'}/latest', method: 'get', processingFunction: 'const { name, version, description, homepage, license, dependencies } = data\nreturn JSON.stringify({ name, version, description, homepage, license, dependencies })' },
  },
  {
    name: 'Crypto Prices',
    type: 'httpEndpoint',
    notes: 'Bitcoin, Ethereum and Solana in dollars and euros.',
    tags: ['finance'],
    extras: { mode: 'push' },
    prompt: 'These are current prices of cryptocurrencies.',
    payload: { url: 'https://api.coingecko.com/api/v3/simple/price?ids=bitcoin,ethereum,solana&vs_currencies=usd,eur&include_24hr_change=true', method: 'get', processingFunction: 'return JSON.stringify(data)' },
  },
  {
    name: 'Public Holidays',
    type: 'httpEndpoint',
    notes: 'The next public holidays of a country.',
    tags: ['planning'],
    extras: { mode: 'pull' },
    payload: { url: 'https://date.nager.at/api/v3/NextPublicHolidays/{country:\'Two-letter country code\'}', method: 'get', processingFunction: 'return data.map(({ date, name, localName }) => `${date} ${localName} (${name})`).join(\'\\n\')' },
  },
  {
    name: 'Earthquakes This Week',
    type: 'httpEndpoint',
    notes: 'Significant earthquakes of the last seven days.',
    tags: ['news'],
    extras: { mode: 'push' },
    prompt: 'These are the significant earthquakes of the last seven days.',
    payload: { url: 'https://earthquake.usgs.gov/earthquakes/feed/v1.0/summary/significant_week.geojson', method: 'get', processingFunction: 'return data.features\n  .map(({ properties: { title, time } }) => `${new Date(time).toISOString()} ${title}`)\n  .join(\'\\n\') || \'None\'' },
  },
]
