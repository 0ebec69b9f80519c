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
