import type { SettingsTexts } from './en.ts'

export const pt: SettingsTexts = {
  nav: 'Desktop',
  title: 'Configurações do Velquarin',
  intro: 'Gerencie o perfil ativo e os recursos do aplicativo de desktop.',
  loading: 'Carregando as configurações…',
  unavailable: 'As configurações estão temporariamente indisponíveis.',
  retry: 'Tentar novamente',
  operationFailed: 'Não foi possível concluir a ação. Tente novamente em instantes.',
  readOnly: 'Estas configurações não podem ser alteradas no momento.',
  restarting: 'Sua escolha foi salva. O Velquarin está reiniciando para aplicá-la.',
  restartRequired: 'Sua escolha foi salva e valerá depois que o Velquarin reiniciar.',

  openTerminal: 'Abrir o terminal KVR',
  openingTerminal: 'Abrindo o terminal KVR…',
  openTerminalError: 'Não foi possível abrir o terminal KVR. Você ainda pode abri-lo pelo menu do aplicativo.',

  globalMemoryTitle: 'Memória global',
  globalMemoryIntro: 'Este texto vale para todos os projetos, conversas, automações e subagentes.',
  globalMemoryPrivacy:
    'A memória global é enviada com as solicitações ao modelo. Não escreva senhas, chaves de API nem outros segredos.',
  globalMemoryLabel: 'O que o modelo deve sempre saber',
  globalMemoryPlaceholder:
    'Por exemplo: Responda em português. Mantenha o código simples e comente só o que não for óbvio.',
  globalMemoryLoading: 'Carregando a memória global…',
  globalMemorySave: 'Salvar a memória',
  globalMemorySaving: 'Salvando a memória…',
  globalMemoryDiscard: 'Descartar as alterações',
  globalMemorySaved: 'Memória global salva. Ela valerá a partir da próxima solicitação ao modelo.',
  globalMemorySaveFailed: 'Não foi possível salvar a memória global. Seu rascunho foi mantido; tente novamente.',
  globalMemoryChanged:
    'A memória mudou entretanto e agora diz o que está abaixo. Salve de novo para substituí-la ou descarte suas alterações para mantê-la.',

  profileTitle: 'Perfis',
  profileIntro: 'Escolha o perfil usado na inicialização ou crie um perfil web seguro.',
  profileReady: 'Disponível',
  profileUnavailable: 'Incompatível com o aplicativo de desktop',
  profileMissing: 'Será criado na primeira inicialização',
  activeProfile: 'Atual',
  profileName: 'Nome do novo perfil',
  profileNamePlaceholder: 'Por exemplo: trabalho',
  create: 'Criar perfil',
  creatingProfile: 'Criando o perfil…',
  deleteProfile: 'Excluir',
  deleteProfileWarning:
    'A configuração local e os arquivos de plug-ins do perfil serão excluídos. Isso não pode ser desfeito.',
  confirmDeleteProfile: 'Excluir perfil',
  cancelDeleteProfile: 'Cancelar',

  permissionsTitle: 'Permissões do sistema',
  permissionsIntro:
    'São pedidas no primeiro uso e pertencem a este aplicativo; um Cua Driver independente precisa das próprias.',
  permissionsRefresh: 'Atualizar o estado',
  permissionsTest: 'Enviar notificação de teste',
  permissionsRequest: 'Solicitar acesso',
  permissionsSettings: 'Abrir as configurações do sistema',
  permissionsRequested:
    'Conceda a permissão e depois atualize o estado. Reinicie se o sistema pedir. Abrir as configurações não concede o acesso.',
  permissionsError: 'Não foi possível gerenciar a permissão. Verifique as configurações do sistema.',
  permissionMicrophone: 'Microfone (entrada de voz)',
  permissionAccessibility: 'Acessibilidade (uso do computador)',
  permissionScreen: 'Gravação de tela (capturas)',
  permissionNotifications: 'Notificações (novidades das tarefas)',
  permissionGranted: 'Permitido',
  permissionDenied: 'Negado',
  permissionUndetermined: 'Ainda não autorizado',
  permissionRestricted: 'Restrito',
  permissionUnknown: 'Verifique nas configurações do sistema',
  permissionNotApplicable: 'Não se aplica',

  notificationsTitle: 'Notificações',
  notificationsIntro:
    'Escolha quando o Velquarin envia notificações do sistema. As de respostas trazem um trecho delas; as demais não trazem nada das conversas.',
  notificationsEnabled: 'Ativar notificações do desktop',
  turnCompletion: 'Uma resposta terminou',
  turnFailure: 'Uma resposta precisa da sua atenção',
  jobCompletion: 'Uma tarefa em segundo plano terminou',
  jobFailure: 'Uma tarefa em segundo plano precisa da sua atenção',
  quickReply: 'Responder pela notificação',
  approvalRequest: 'Pedidos de permissão (permitir ou recusar diretamente)',
  questionRequest: 'Perguntas do agente',
}
