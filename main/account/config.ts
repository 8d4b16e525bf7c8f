/** Where the maker's backend answers; a run against another one names it. */
export const KOVELA_API_BASE = process.env.KOVELA_API_BASE || 'https://api.kovela.example'
