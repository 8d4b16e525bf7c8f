/** Constants that the build puts into the code. */
export const constants = (release = false) => ({
  RELEASE: String(release),
  /** Address of the public user guide. */
  GUIDE_BASE: JSON.stringify(process.env.KOVELA_GUIDE_BASE || 'https://www.kovela.example/guide'),
})
