export { HostConnection, HostConnection as default } from './host-connection.ts'
