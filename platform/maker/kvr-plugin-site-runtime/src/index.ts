export const name = 'site-runtime'
