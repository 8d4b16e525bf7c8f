import { element } from '../ui/elements'

/** One section of a settings page: its title at the left, its fields in the column beside it. */
export function settingsSection(title: string, ...content: HTMLElement[]): HTMLElement {
  const section = element('section', undefined, 'settings-section')
  const fields = element('div')
  fields.append(...content)
  section.append(element('h2', title), fields)
  return section
}

/** A title with what it means below it, and its control at the right. In a label, a click on the text counts, too. */
export function settingRow(
  title: string,
  notes: readonly string[],
  control: HTMLElement,
  kind: 'label' | 'div' = 'div',
): HTMLElement {
  const made = element(kind, undefined, 'setting-line')
  const words = element('div')
  words.append(element('h3', title), ...notes.map((note) => element('p', note, 'muted')))
  made.append(words, control)
  return made
}
