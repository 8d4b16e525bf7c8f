/** The address of the maker's backend. The environment may name another one. */
export const KOVELA_API_BASE = process.env.KOVELA_API_BASE || 'https://api.kovela.example'
