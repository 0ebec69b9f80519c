// Runs before the first paint: the settings come half a second later, and until then a dark program would be white.
const theme = localStorage.getItem('appearance.lastTheme')
const isDark = theme === 'dark' || (theme !== 'light' && matchMedia('(prefers-color-scheme: dark)').matches)
document.documentElement.classList.add(isDark ? 'dark' : 'light')
