import { element } from '../ui/elements'

/** One section of a settings page: its title at the left, its fields in the column beside it. */
export function settingsSection(title: string, ...content: HTMLElement[]): HTMLElement {
  const section = element('section', undefined, 'settings-section')
  const fields = element('div')
  fields.append(...content)
  section.append(element('h2', title), fields)
  return section
}
