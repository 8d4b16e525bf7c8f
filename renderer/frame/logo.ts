const SVG = 'http://www.w3.org/2000/svg'

/** Two strokes that meet at a letter's stem: orders from all sides on one desk. */
export function logo(): SVGSVGElement {
  const mark = document.createElementNS(SVG, 'svg')
  const attributes = { viewBox: '0 0 32 32', class: 'logo', 'aria-hidden': 'true', focusable: 'false' }
  for (const [name, value] of Object.entries(attributes)) mark.setAttribute(name, value)
  const plate = document.createElementNS(SVG, 'rect')
  for (const [name, value] of Object.entries({ width: '32', height: '32', rx: '7' }))
    plate.setAttribute(name, value)
  const letter = document.createElementNS(SVG, 'path')
  letter.setAttribute('d', 'M10.5 8v16M22 8l-9 8 9.5 8')
  mark.append(plate, letter)
  return mark
}
