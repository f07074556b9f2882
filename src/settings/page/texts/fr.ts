/*
 * Holds the French texts of the desktop settings page, registered under `fr` through
 * `desktopSettingsDictionaries`. Besides the section itself it serves the entry that leads there:
 * `nav` is the label `applyDesktopSettings` gives the page. The keys stand in groups that follow
 * the parts of the page: general messages, terminal, global memory, profiles, permissions and
 * notifications. The order has no effect, since texts are found by key, but keeping it equal in
 * the language files makes them easy to compare side by side.
 */
import type { SettingsTexts } from './en.ts'

export const fr: SettingsTexts = {
  nav: 'Bureau',
  title: 'Paramètres de Velquarin',
  intro: 'Gérez le profil actif et les fonctions de l’application de bureau.',
  loading: 'Chargement des paramètres…',
  unavailable: 'Les paramètres sont momentanément indisponibles.',
  retry: 'Réessayer',
  operationFailed: 'Cette action n’a pas abouti. Réessayez dans un instant.',
  readOnly: 'Ces paramètres ne peuvent pas être modifiés pour le moment.',
  restarting: 'Votre choix est enregistré. Velquarin redémarre pour l’appliquer.',
  restartRequired: 'Votre choix est enregistré et s’appliquera après le redémarrage de Velquarin.',

  openTerminal: 'Ouvrir le terminal KVR',
  openingTerminal: 'Ouverture du terminal KVR…',
  openTerminalError:
    'Le terminal KVR n’a pas pu être ouvert. Vous pouvez toujours l’ouvrir depuis le menu de l’application.',

  globalMemoryTitle: 'Mémoire globale',
  globalMemoryIntro: 'Ce texte s’applique à tous les projets, conversations, automatisations et sous-agents.',
  globalMemoryPrivacy:
    'La mémoire globale est envoyée avec les requêtes au modèle. N’y écrivez ni mots de passe, ni clés d’API, ni autres secrets.',
  globalMemoryLabel: 'Ce que le modèle doit toujours savoir',
  globalMemoryPlaceholder:
    'Par exemple\u00a0: Réponds en français. Garde un code simple et ne commente que ce qui n’est pas évident.',
  globalMemoryLoading: 'Chargement de la mémoire globale…',
  globalMemorySave: 'Enregistrer la mémoire',
  globalMemorySaving: 'Enregistrement de la mémoire…',
  globalMemoryDiscard: 'Abandonner les modifications',
  globalMemorySaved: 'Mémoire globale enregistrée. Elle s’appliquera à la prochaine requête au modèle.',
  globalMemorySaveFailed:
    'La mémoire globale n’a pas pu être enregistrée. Votre brouillon est conservé\u00a0; réessayez.',
  globalMemoryChanged:
    'La mémoire a changé entre-temps et contient maintenant le texte ci-dessous. Enregistrez de nouveau pour le remplacer, ou annulez vos modifications pour le garder.',

  profileTitle: 'Profils',
  profileIntro: 'Choisissez le profil utilisé au démarrage ou créez un profil web sûr.',
  profileReady: 'Disponible',
  profileUnavailable: 'Incompatible avec l’application de bureau',
  profileMissing: 'Créé au premier démarrage',
  activeProfile: 'Actuel',
  profileName: 'Nom du nouveau profil',
  profileNamePlaceholder: 'Par exemple\u00a0: travail',
  create: 'Créer le profil',
  creatingProfile: 'Création du profil…',
  deleteProfile: 'Supprimer',
  deleteProfileWarning:
    'La configuration locale et les fichiers de modules du profil seront supprimés. Cette action est irréversible.',
  confirmDeleteProfile: 'Supprimer le profil',
  cancelDeleteProfile: 'Annuler',

  permissionsTitle: 'Autorisations du système',
  permissionsIntro:
    'Elles sont demandées à la première utilisation et concernent cette application\u00a0; un Cua Driver indépendant a besoin des siennes.',
  permissionsRefresh: 'Actualiser l’état',
  permissionsTest: 'Envoyer une notification de test',
  permissionsRequest: 'Demander l’accès',
  permissionsSettings: 'Ouvrir les réglages du système',
  permissionsRequested:
    'Accordez l’autorisation, puis actualisez l’état. Redémarrez si le système le demande. Ouvrir les réglages ne suffit pas.',
  permissionsError: 'L’autorisation n’a pas pu être gérée. Vérifiez les réglages du système.',
  permissionMicrophone: 'Microphone (saisie vocale)',
  permissionAccessibility: 'Accessibilité (commande de l’ordinateur)',
  permissionScreen: 'Enregistrement de l’écran (captures)',
  permissionNotifications: 'Notifications (suivi des tâches)',
  permissionGranted: 'Autorisé',
  permissionDenied: 'Refusé',
  permissionUndetermined: 'Pas encore autorisé',
  permissionRestricted: 'Restreint',
  permissionUnknown: 'À vérifier dans les réglages du système',
  permissionNotApplicable: 'Sans objet',

  notificationsTitle: 'Notifications',
  notificationsIntro:
    'Choisissez quand Velquarin envoie des notifications. Celles des réponses en contiennent un extrait\u00a0; les autres ne contiennent rien des conversations.',
  notificationsEnabled: 'Activer les notifications de bureau',
  turnCompletion: 'Une réponse est terminée',
  turnFailure: 'Une réponse demande votre attention',
  jobCompletion: 'Une tâche d’arrière-plan est terminée',
  jobFailure: 'Une tâche d’arrière-plan demande votre attention',
  quickReply: 'Répondre depuis la notification',
  approvalRequest: 'Demandes d’autorisation (autoriser ou refuser directement)',
  questionRequest: 'Questions de l’agent',
}
