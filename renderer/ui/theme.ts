import type { AppSettings } from '../../shared/account/settings-record'

type Theme = AppSettings['theme']

let chosen: Theme = 'system'
let system: MediaQueryList | undefined

export function applyTheme(theme: Theme): void {
  chosen = theme
  if (system === undefined) {
    system = matchMedia('(prefers-color-scheme: dark)')
    system.addEventListener('change', apply)
  }
  apply()
}

function apply() {
  const theme = chosen === 'system' ? (system?.matches ? 'dark' : 'light') : chosen
  document.documentElement.dataset.theme = theme
}
