import { type Home, type HomePage, quietPage } from './home-parts'

/** Has nothing but the version and its update yet. */
export function appSettingsPage({ version }: Home): HomePage {
  const page = quietPage('app-settings')
  page.panel.firstElementChild?.append(version.element)
  return page
}
