export { ClientModules, ClientModules as default } from './client-modules.ts'
