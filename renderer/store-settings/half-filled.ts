/**
 * Finds a form for something new, such as an address, in which the seller has typed and which has a button of its own to
 * save that.
 */
export const halfFilledForm = (area: HTMLElement): HTMLFormElement | undefined =>
  [...area.querySelectorAll('form')].find((form) =>
    [...form.querySelectorAll<HTMLInputElement>('input:not([type="checkbox"])')].some(
      ({ value, defaultValue }) => value !== defaultValue,
    ),
  )
