/** The stream of the page plugins that the host wants to run. */
export const PLUGIN_GRAPH_PATH = '/api/desktop/plugins/events'
