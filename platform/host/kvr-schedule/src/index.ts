export const name = 'schedule'
