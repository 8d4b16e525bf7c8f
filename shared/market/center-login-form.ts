/** A login form whose typed account the application can remember. */
export interface CenterLoginForm {
  host: string
  /** How the page's path begins. */
  path: string
  /** Selectors; the first element that matches is the field. */
  username: string
  password: string
}

/** The form that stands at this address, which may be a page's own `location`. */
export const formAt = (
  forms: readonly CenterLoginForm[],
  address: { protocol: string; hostname: string; pathname: string },
): CenterLoginForm | undefined =>
  forms.find(
    ({ host, path }) =>
      address.protocol === 'https:' && address.hostname === host && address.pathname.startsWith(path),
  )
