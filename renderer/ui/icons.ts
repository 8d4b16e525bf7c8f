/** Line drawings on a grid of 24 by 24. */
const drawings = {
  orders: 'M5 3h14v18l-2.3-1.6L14.3 21 12 19.4 9.7 21l-2.4-1.6L5 21zM8.5 7.5h7M8.5 11h7M8.5 14.5h4.5',
  chat: 'M5 4h14a1.5 1.5 0 0 1 1.5 1.5v10A1.5 1.5 0 0 1 19 17H9l-4 3.5V17a1.5 1.5 0 0 1-1.5-1.5v-10A1.5 1.5 0 0 1 5 4zM7.5 8.5h9M7.5 12h6',
  package: 'M12 2.8l8 4.5v9.4l-8 4.5-8-4.5V7.3zM4.2 7.4L12 11.8l7.8-4.4M12 11.8V21M8 5.1l7.9 4.5',
  store: 'M4.5 4h15L21 9H3zM3 9a3 3 0 0 0 6 0 3 3 0 0 0 6 0 3 3 0 0 0 6 0M4.8 12v8h14.4v-8M9.5 20v-4.5h5V20',
  settings:
    'M10.2 5.3L10.4 2.9h3.2L13.8 5.3L15.4 6L17.3 4.5L19.5 6.7L18 8.6L18.7 10.2L21.1 10.4v3.2L18.7 13.8L18 15.4L19.5 17.3L17.3 19.5L15.4 18L13.8 18.7L13.6 21.1h-3.2L10.2 18.7L8.6 18L6.7 19.5L4.5 17.3L6 15.4L5.3 13.8L2.9 13.6v-3.2L5.3 10.2L6 8.6L4.5 6.7L6.7 4.5L8.6 6zM15 12a3 3 0 1 1-6 0 3 3 0 0 1 6 0z',
  sidebar:
    'M5.5 4h13A1.5 1.5 0 0 1 20 5.5v13a1.5 1.5 0 0 1-1.5 1.5h-13A1.5 1.5 0 0 1 4 18.5v-13A1.5 1.5 0 0 1 5.5 4zM9.5 4v16',
  bell: 'M12 2.5v2M6 16.5v-6a6 6 0 0 1 12 0v6l1.5 1.5h-15zM10 20.5a2.2 2.2 0 0 0 4 0',
  'chevron-down': 'M6 9.5l6 6 6-6',
  flag: 'M5 21.5v-18M5 4h13.5l-3 4.5 3 4.5H5',
  help: 'M21 12a9 9 0 1 1-18 0 9 9 0 0 1 18 0zM9.4 9.5a2.7 2.7 0 1 1 4 2.4c-.9.5-1.4 1-1.4 2M12 17v.1',
} as const

/**
 * Taken from the keys of `drawings`, so a new drawing is a valid id at once and a misspelt one
 * doesn't compile.
 */
export type IconId = keyof typeof drawings

/**
 * Each icon is a single path; separate strokes are parts of one `d` string, each begun with M. The
 * 24 must match the grid on which the paths were drawn, or they would be cropped or shrunk.
 */
export const icon = (id: IconId): SVGSVGElement => drawing('icon', 24, shape('path', { d: drawings[id] }))

/** A drawing on a square grid. Screen readers skip it: the text beside it says the same. */
export function drawing(className: string, grid: number, ...shapes: SVGElement[]): SVGSVGElement {
  // A grid of 24 gives the viewBox `0 0 24 24`. No width or height is set here, so the size is
  // left to the styles.
  const made = shape('svg', {
    viewBox: `0 0 ${grid} ${grid}`,
    class: className,
    'aria-hidden': 'true',
    focusable: 'false',
  })
  made.append(...shapes)
  return made
}

export function shape<Tag extends keyof SVGElementTagNameMap>(
  tag: Tag,
  attributes: Readonly<Record<string, string>>,
): SVGElementTagNameMap[Tag] {
  // Without the SVG namespace the browser would make an unknown HTML element of that name, which
  // draws nothing.
  const made = document.createElementNS('http://www.w3.org/2000/svg', tag)
  // Set as attributes because `className` of an SVG element can't be assigned as a plain string.
  // In this namespace `viewBox` also keeps its capital letter.
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  return made
}
