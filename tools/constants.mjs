/** What the build writes into the code. */
export const constants = (release = false) => ({
  RELEASE: String(release),
  /** Where the maker's public usage guide stands; a build for another one names it. */
  GUIDE_BASE: JSON.stringify(process.env.KOVELA_GUIDE_BASE || 'https://www.kovela.example/guide'),
})
