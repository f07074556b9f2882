/*
 * Holds the Spanish texts of the desktop settings page, registered under `es` through
 * `desktopSettingsDictionaries`. The object has no logic and no placeholders: a text is shown as
 * it stands, and where two belong together the component joins them. Keys therefore carry the
 * meaning and must stay the same across languages, while wording and length are free. Renaming one
 * means changing the type, the other dictionaries and the places that use it, including the tables
 * in the permission section that hold keys as plain strings.
 */
import type { SettingsTexts } from './en.ts'

/**
 * The user is addressed informally, as in 'Gestiona' and 'Inténtalo'. Messages that send the user
 * to a button repeat its verb: `permissionsRequested` says 'actualiza el estado' for the button
 * 'Actualizar el estado', and `globalMemoryChanged` says 'descarta tus cambios' for 'Descartar los
 * cambios'. Change such a pair together, or the advice no longer matches what is on the screen.
 * One status text serves different permissions, so 'Permitido' stands after 'Micrófono' as well as
 * after 'Accesibilidad' and doesn't follow the gender of the name. `restarting` speaks of a
 * restart under way, `restartRequired` of one still to come.
 */
export const es: SettingsTexts = {
  nav: 'Escritorio',
  title: 'Ajustes de Velquarin',
  intro: 'Gestiona el perfil activo y las funciones de la aplicación de escritorio.',
  loading: 'Cargando los ajustes…',
  unavailable: 'Los ajustes no están disponibles por el momento.',
  retry: 'Reintentar',
  operationFailed: 'No se pudo completar la acción. Inténtalo de nuevo en un momento.',
  readOnly: 'Estos ajustes no se pueden cambiar por ahora.',
  restarting: 'Tu elección se ha guardado. Velquarin se está reiniciando para aplicarla.',
  restartRequired: 'Tu elección se ha guardado y se aplicará cuando Velquarin se reinicie.',

  openTerminal: 'Abrir el terminal KVR',
  openingTerminal: 'Abriendo el terminal KVR…',
  openTerminalError: 'No se pudo abrir el terminal KVR. Todavía puedes abrirlo desde el menú de la aplicación.',

  globalMemoryTitle: 'Memoria global',
  globalMemoryIntro: 'Este texto se aplica a todos los proyectos, conversaciones, automatizaciones y subagentes.',
  globalMemoryPrivacy:
    'La memoria global se envía con las solicitudes al modelo. No escribas contraseñas, claves de API ni otros secretos.',
  globalMemoryLabel: 'Lo que el modelo debe saber siempre',
  globalMemoryPlaceholder:
    'Por ejemplo: Responde en español. Mantén el código sencillo y comenta solo lo que no sea evidente.',
  globalMemoryLoading: 'Cargando la memoria global…',
  globalMemorySave: 'Guardar la memoria',
  globalMemorySaving: 'Guardando la memoria…',
  globalMemoryDiscard: 'Descartar los cambios',
  globalMemorySaved: 'Memoria global guardada. Se aplicará a la próxima solicitud al modelo.',
  globalMemorySaveFailed: 'No se pudo guardar la memoria global. Tu borrador se conserva; inténtalo de nuevo.',
  globalMemoryChanged:
    'La memoria ha cambiado entretanto y ahora dice lo que se muestra abajo. Guarda de nuevo para reemplazarla o descarta tus cambios para conservarla.',

  profileTitle: 'Perfiles',
  profileIntro: 'Elige el perfil con el que se inicia la aplicación o crea un perfil web seguro.',
  profileReady: 'Disponible',
  profileUnavailable: 'No compatible con la aplicación de escritorio',
  profileMissing: 'Se creará en el primer inicio',
  activeProfile: 'Actual',
  profileName: 'Nombre del nuevo perfil',
  profileNamePlaceholder: 'Por ejemplo: trabajo',
  create: 'Crear perfil',
  creatingProfile: 'Creando el perfil…',
  deleteProfile: 'Eliminar',
  deleteProfileWarning:
    'Se eliminarán la configuración local y los archivos de complementos del perfil. Esto no se puede deshacer.',
  confirmDeleteProfile: 'Eliminar perfil',
  cancelDeleteProfile: 'Cancelar',

  permissionsTitle: 'Permisos del sistema',
  permissionsIntro:
    'Se piden la primera vez que hacen falta. Son de esta aplicación; un Cua Driver independiente necesita los suyos.',
  permissionsRefresh: 'Actualizar el estado',
  permissionsTest: 'Enviar una notificación de prueba',
  permissionsRequest: 'Solicitar acceso',
  permissionsSettings: 'Abrir los ajustes del sistema',
  permissionsRequested:
    'Concede el permiso y después actualiza el estado. Reinicia si el sistema lo pide. Abrir los ajustes no concede el acceso.',
  permissionsError: 'No se pudo gestionar el permiso. Compruébalo en los ajustes del sistema.',
  permissionMicrophone: 'Micrófono (entrada de voz)',
  permissionAccessibility: 'Accesibilidad (uso del ordenador)',
  permissionScreen: 'Grabación de pantalla (capturas)',
  permissionNotifications: 'Notificaciones (novedades de las tareas)',
  permissionGranted: 'Permitido',
  permissionDenied: 'Denegado',
  permissionUndetermined: 'Aún sin autorizar',
  permissionRestricted: 'Restringido',
  permissionUnknown: 'Compruébalo en los ajustes del sistema',
  permissionNotApplicable: 'No se aplica',

  notificationsTitle: 'Notificaciones',
  notificationsIntro:
    'Elige cuándo envía Velquarin notificaciones del sistema. Las de respuestas incluyen un extracto; las demás no incluyen nada de las conversaciones.',
  notificationsEnabled: 'Activar las notificaciones de escritorio',
  turnCompletion: 'Una respuesta ha terminado',
  turnFailure: 'Una respuesta necesita tu atención',
  jobCompletion: 'Una tarea en segundo plano ha terminado',
  jobFailure: 'Una tarea en segundo plano necesita tu atención',
  quickReply: 'Responder desde la notificación',
  approvalRequest: 'Solicitudes de permiso (permitir o rechazar directamente)',
  questionRequest: 'Preguntas del agente',
}
