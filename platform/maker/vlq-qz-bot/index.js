// Programs that check an installation look for the bots' host here.
export * from './lib/index.js'
