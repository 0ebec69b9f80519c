// Where the browser may store nothing for the site, even reading `localStorage` throws. Texts then last as long as the page, which tells the user why.
for (const name of ['localStorage', 'sessionStorage']) {
  try {
    void window[name].length
  }
  catch {
    const storage = Object.create({
      getItem: key => storage[key] ?? null,
      setItem: (key, value) => { storage[key] = String(value) },
      removeItem: key => delete storage[key],
      clear: () => Object.keys(storage).forEach(key => delete storage[key]),
    })
    Object.defineProperty(window, name, { value: storage })
  }
}

// Runs before the first paint: the settings come half a second later, and until then a dark program would be white.
const theme = localStorage.getItem('appearance.lastTheme')
const isDark = theme === 'dark' || (theme !== 'light' && matchMedia('(prefers-color-scheme: dark)').matches)
document.documentElement.classList.add(isDark ? 'dark' : 'light')

// An error that is thrown while the page's script is first run makes a steered browser read the whole script again, even if the error is caught. One package tries there what the page's policy forbids, another reads a text that is not there yet. Last here, since the second line throws where the storage is full.
globalThis.__zod_globalConfig = { jitless: true }
sessionStorage['vue-router:scroll'] ??= '{}'
