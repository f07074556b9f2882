export const RENDERER_BOOT_REPORT_PATH = '/_kvr/desktop/renderer-boot'

/** What the page says once its plugins have settled. */
export type RendererBootReport = { status: 'healthy' } | FailedRendererBootReport

export interface FailedRendererBootReport {
  status: 'failed'
  plugins: string[]
  failures?: RendererModuleFailure[]
  error?: string
}

export interface RendererModuleFailure {
  id: string
  message: string
}
