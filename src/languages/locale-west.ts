/*
 * Builds the French, Spanish and Portuguese wording of the interface, looked up by the Chinese
 * label. One block of text goes through `readRows` once, when the module loads, and comes back as
 * a record with a separate map for each language code. A lookup picks the language first and then
 * the exact Chinese label, so `west.es.get("书架")` gives "Estantería", and a label without a row
 * gives undefined. The maps can't be turned round to find a label from its translation: "取消" and
 * "撤销" are both "Annuler" in French, though Spanish keeps them apart as "Cancelar" and "Deshacer".
 */
import { readRows } from "./locale-rows";

/**
 * Cells match languages by position, so reordering the codes means reordering every row:
 * "保存|Enregistrer|Guardar|Salvar" sets "保存" to "Enregistrer" in `fr`, "Guardar" in `es` and
 * "Salvar" in `pt`. A missing cell is stored as an empty string, not left out, so a `??` fallback
 * on the lookup wouldn't catch it; a fourth translation would be dropped. Cells aren't trimmed, so
 * the two spaces in "‹  我的草稿" belong to the key. If a label is repeated, the later row wins. A "|"
 * inside a translation would shift the cells after it, and a "~" in the first cell splits it into
 * several labels.
 */
export const west = readRows(
  ["fr", "es", "pt"],
  `
汐屿轮回|Mondes|Mundos|Mundos
vozi|Compagnons|Compañeros|Companheiros
澜庭办公|Espace de travail|Espacio de trabajo|Área de trabalho
创作工坊|Atelier de création|Taller de creación|Oficina de criação
创作|Créer|Crear|Criar
澜庭汐屿|Lanting Worlds|Lanting Worlds|Lanting Worlds
本机资料库|Données locales|Datos locales|Dados locais
设置|Paramètres|Ajustes|Configurações
模型设置|Paramètres des modèles|Ajustes de modelos|Configurações de modelos
通用设置|Paramètres généraux|Ajustes generales|Configurações gerais
作品书架|Bibliothèque|Estantería|Estante
书架|Bibliothèque|Estantería|Estante
全部作品|Tous les mondes|Todos los mundos|Todos os mundos
最近游玩|Joués récemment|Jugados recientemente|Jogados recentemente
最近添加|Ajoutés récemment|Añadidos recientemente|Adicionados recentemente
推荐顺序|Ordre recommandé|Orden recomendado|Ordem recomendada
搜索书名、作者|Titre ou auteur|Título o autor|Título ou autor
查找角色或存档|Rechercher un personnage ou une partie|Buscar por personaje o partida|Buscar por personagem ou jogo salvo
搜索作品|Rechercher un monde|Buscar mundos|Buscar mundos
搜索经历|Rechercher dans le parcours|Buscar en el recorrido|Buscar na jornada
收藏|Favoris|Favoritos|Favoritos
取消收藏|Retirer des favoris|Quitar de favoritos|Remover dos favoritos
收藏作品|Ajouter aux favoris|Añadir a favoritos|Adicionar aos favoritos
查看作品|Voir le monde|Ver mundo|Ver mundo
全部|Tous|Todos|Todos
我的存档|Mes parties|Mis partidas|Meus jogos salvos
继续上次游玩|Reprendre la dernière partie|Continuar la última partida|Continuar de onde parou
新开存档|Nouvelle partie|Nueva partida|Novo jogo
存档名称|Nom de la partie|Nombre de la partida|Nome do jogo salvo
进入故事|Entrer dans l’histoire|Entrar en la historia|Entrar na história
选择开场|Choisir l’ouverture|Elegir comienzo|Escolher abertura
卷首|Prologue|Prólogo|Prólogo
你的身份|Votre identité|Tu identidad|Sua identidade
返回书架|Retour à la bibliothèque|Volver a la estantería|Voltar à estante
随机开场|Ouverture aléatoire|Comienzo aleatorio|Abertura aleatória
固定开场|Ouverture fixe|Comienzo fijo|Abertura fixa
选择作品|Choisir un monde|Elegir mundo|Escolher mundo
进入|Entrer|Entrar|Entrar
继续|Continuer|Continuar|Continuar
上次保存|Enregistré le|Guardado el|Salvo em
继续执行|Reprendre l’exécution|Reanudar ejecución|Retomar execução
作品版本|Version|Versión|Versão
检查版本|Vérifier la version|Comprobar versión|Verificar versão
管理作品|Gérer le monde|Gestionar mundo|Gerenciar mundo
作品数据|Données du monde|Datos del mundo|Dados do mundo
归档|Aux archives|Al archivo|Para o arquivo
从书架归档|Archiver le monde|Archivar mundo|Arquivar mundo
恢复到书架|Remettre dans la bibliothèque|Devolver a la estantería|Devolver à estante
卸载作品|Désinstaller le monde|Desinstalar mundo|Desinstalar mundo
卸载书架中的作品|Désinstaller de la bibliothèque|Desinstalar de la estantería|Desinstalar da estante
卸载本机书架版本|Désinstaller les versions locales|Desinstalar versiones locales|Desinstalar versões locais
书架还是空的|La bibliothèque est encore vide|La estantería aún está vacía|A estante ainda está vazia
导入作品|Importer un monde|Importar mundo|Importar mundo
导入世界书|Importer un livre-monde|Importar libro-mundo|Importar livro-mundo
打开创作工坊|Ouvrir l’atelier de création|Abrir taller de creación|Abrir oficina de criação
没有匹配的作品|Aucun monde trouvé|No se encontraron mundos|Nenhum mundo encontrado
可以更换关键词或题材。|Essayez un autre mot-clé ou un autre genre.|Prueba con otra palabra clave u otro género.|Tente outra palavra-chave ou outro gênero.
阅读偏好|Préférences|Preferencias|Preferências
当前章节|Chapitre|Capítulo|Capítulo
此刻的故事|Où en est l’histoire|En este punto de la historia|Neste ponto da história
本篇已完结|L’histoire est terminée|La historia ha terminado|A história terminou
剧情状态|État de l’histoire|Estado de la historia|Estado da história
已达成|Accompli|Conseguido|Alcançado
未达成|Non accompli|No conseguido|Não alcançado
回顾这一程|Revoir le parcours|Repasar el recorrido|Rever a jornada
回合|Tour|Turno|Turno
相遇角色|Rencontres|Encuentros|Encontros
经历与分支|Parcours et branches|Recorrido y ramas|Jornada e ramificações
尚未相遇|Aucune|Ninguno aún|Nenhum ainda
新分支名称|Nom de la nouvelle branche|Nombre de la nueva rama|Nome da nova ramificação
建立并进入分支|Créer et ouvrir la branche|Crear y abrir rama|Criar e abrir ramificação
从此分支|Créer une branche ici|Crear rama aquí|Ramificar aqui
从此回合建立分支|Créer une branche à partir de ce tour|Crear rama desde este turno|Criar ramificação a partir deste turno
分支|Branche|Rama|Ramificação
设置检查点|Point de contrôle|Punto de control|Ponto de controle
保存检查点|Enregistrer le point de contrôle|Guardar punto de control|Salvar ponto de controle
检查点名称|Nom du point de contrôle|Nombre del punto de control|Nome do ponto de controle
检查点已保存|Point de contrôle enregistré|Punto de control guardado|Ponto de controle salvo
选择存档|Choisir une partie|Elegir partida|Escolher jogo salvo
重命名存档|Renommer la partie|Cambiar el nombre de la partida|Renomear jogo salvo
改写并分支|Réécrire dans une branche|Reescribir en otra rama|Reescrever em outra ramificação
改写玩家行动|Réécrire votre action|Reescribir tu acción|Reescrever sua ação
本回合原文|Texte original de ce tour|Texto original de este turno|Texto original deste turno
改写并建立新分支|Réécrire et créer une branche|Reescribir y crear una rama|Reescrever e criar ramificação
进入重演分支|Ouvrir la nouvelle branche|Abrir la nueva rama|Abrir a nova ramificação
重演|Rejouer|Volver a jugar|Jogar de novo
自由行动|Action libre|Acción libre|Ação livre
自由行动与手写续章|Agir librement ou écrire la suite|Actuar libremente o escribir la continuación|Agir livremente ou escrever a continuação
写下你想尝试的行动|Écrivez l’action que vous voulez tenter|Escribe la acción que quieres intentar|Escreva a ação que você quer tentar
先写下你想尝试的行动|Écrivez d’abord l’action que vous voulez tenter|Escribe primero la acción que quieres intentar|Primeiro, escreva a ação que você quer tentar
手写一个回合|Écrire un tour à la main|Escribir un turno a mano|Escrever um turno à mão
手写结果|Écrire le résultat|Escribir el resultado|Escrever o resultado
手写|Écrit à la main|Escrito a mano|Escrito à mão
行动结果|Résultat de l’action|Resultado de la acción|Resultado da ação
你的行动|Votre action|Tu acción|Sua ação
写入存档|Ajouter à la partie|Añadir a la partida|Adicionar ao jogo salvo
由模型续写|Continuer avec le modèle|Continuar con el modelo|Continuar com o modelo
模型连接失败，行动草稿已保留|Connexion au modèle impossible. Votre action est conservée.|No se pudo conectar con el modelo. Tu acción se ha conservado.|Não foi possível conectar ao modelo. Sua ação foi mantida.
尚未留下存档|Aucune partie pour l’instant|Aún no tienes partidas|Você ainda não tem jogos salvos
最近任务|Tâches récentes|Tareas recientes|Tarefas recentes
管理羁绊|Gérer la relation|Gestionar vínculo|Gerenciar vínculo
从存档邀请|Inviter depuis une partie|Invitar desde una partida|Convidar de um jogo salvo
建立羁绊|Nouer une relation|Crear vínculo|Criar vínculo
邀请聊天|Inviter à discuter|Invitar a chatear|Convidar para conversar
尚未邀请角色|Aucun personnage invité pour l’instant|Aún no has invitado a ningún personaje|Você ainda não convidou personagens
尚未在此存档遇见这名角色|Vous n’avez pas encore rencontré ce personnage dans cette partie|Aún no has conocido a este personaje en esta partida|Você ainda não conheceu este personagem neste jogo
查找联系人|Rechercher un contact|Buscar contactos|Buscar contatos
联系人|Contacts|Contactos|Contatos
已归档|Archivé|Archivado|Arquivado
已归档的存档|Parties archivées|Partidas archivadas|Jogos salvos arquivados
尚无归档联系人|Aucun contact archivé|No hay contactos archivados|Nenhum contato arquivado
还没有归档的羁绊|Aucune relation archivée|No hay vínculos archivados|Nenhum vínculo arquivado
打开vozi|Ouvrir Compagnons|Abrir Compañeros|Abrir Companheiros
打开聊天|Ouvrir la conversation|Abrir chat|Abrir conversa
给对方写一条消息|Écrivez un message|Escribe un mensaje|Escreva uma mensagem
聊天记录|Conversation|Chat|Conversa
聊天消息|Message de la conversation|Mensaje del chat|Mensagem da conversa
搜索聊天记录|Rechercher dans la conversation|Buscar en el chat|Buscar na conversa
搜索聊天|Rechercher dans la conversation|Buscar en el chat|Buscar na conversa
导出聊天文本|Exporter la conversation en texte|Exportar chat como texto|Exportar conversa como texto
手写对话|Écrire l’échange à la main|Escribir el diálogo a mano|Escrever o diálogo à mão
保存对话|Enregistrer l’échange|Guardar diálogo|Salvar diálogo
角色资料|Profil du personnage|Perfil del personaje|Perfil do personagem
来源存档|Partie d’origine|Partida de origen|Jogo salvo de origem
来自作品|Monde d’origine|Mundo de origen|Mundo de origem
首次相遇|Première rencontre|Primer encuentro|Primeiro encontro
回看初遇|Relire la première rencontre|Releer el primer encuentro|Reler o primeiro encontro
共同记忆|Souvenirs partagés|Recuerdos compartidos|Memórias compartilhadas
添加共同记忆|Ajouter un souvenir partagé|Añadir recuerdo compartido|Adicionar memória compartilhada
更正共同记忆|Corriger le souvenir partagé|Corregir recuerdo compartido|Corrigir memória compartilhada
添加记忆|Ajouter un souvenir|Añadir recuerdo|Adicionar memória
还没有共同记忆|Aucun souvenir partagé pour l’instant|Aún no hay recuerdos compartidos|Ainda não há memórias compartilhadas
角色可以记住的事情|Ce que le personnage peut retenir|Lo que el personaje puede recordar|O que o personagem pode lembrar
保存记忆|Enregistrer le souvenir|Guardar recuerdo|Salvar memória
删除记忆|Supprimer le souvenir|Eliminar recuerdo|Excluir memória
删除这条共同记忆|Supprimer ce souvenir partagé|Eliminar este recuerdo compartido|Excluir esta memória compartilhada
更正|Corriger|Corregir|Corrigir
置顶|Épingler|Fijar|Fixar
已置顶|Épinglé|Fijado|Fixada
归档联系人|Archiver le contact|Archivar contacto|Arquivar contato
还原联系人|Restaurer le contact|Restaurar contacto|Restaurar contato
删除羁绊|Supprimer la relation|Eliminar vínculo|Excluir vínculo
删除这段羁绊|Supprimer cette relation|Eliminar este vínculo|Excluir este vínculo
前往汐屿轮回|Accéder à Mondes|Ir a Mundos|Ir para Mundos
前往书架|Accéder à la bibliothèque|Ir a la estantería|Ir para a estante
去汐屿轮回|Accéder à Mondes|Ir a Mundos|Ir para Mundos
你们还未相遇|Vous n’avez encore rencontré personne|Aún no has conocido a nadie|Você ainda não conheceu ninguém
已相遇的角色|Personnages déjà rencontrés|Personajes que ya conoces|Personagens que você já conhece
从本回合识别人物|Identifier un personnage de ce tour|Identificar un personaje de este turno|Identificar um personagem deste turno
核对人物的出场片段|Vérifier l’apparition du personnage|Comprobar la aparición del personaje|Conferir a aparição do personagem
确认相遇|Confirmer la rencontre|Confirmar encuentro|Confirmar encontro
停止生成|Arrêter la génération|Detener generación|Interromper geração
发送|Envoyer|Enviar|Enviar
先写一条消息|Écrivez d’abord un message|Escribe primero un mensaje|Primeiro, escreva uma mensagem
正在等待回复|En attente d’une réponse|Esperando respuesta|Aguardando resposta
正在回复|Réponse en cours|Respondiendo|Respondendo
发送失败，输入已保留|Échec de l’envoi. Votre texte est conservé.|No se pudo enviar. Tu texto se ha conservado.|Não foi possível enviar. Seu texto foi mantido.
办公导航|Navigation de l’espace de travail|Navegación del espacio de trabajo|Navegação da área de trabalho
任务台|Tâches|Tareas|Tarefas
任务|Tâche|Tarea|Tarefa
历史任务|Tâches précédentes|Tareas anteriores|Tarefas anteriores
布置任务|Confier une tâche|Encargar una tarea|Atribuir uma tarefa
新建|Créer|Crear|Criar
返回任务|Retour aux tâches|Volver a las tareas|Voltar às tarefas
任务目标|Objectif de la tâche|Objetivo de la tarea|Objetivo da tarefa
新任务目标|Objectif de la nouvelle tâche|Objetivo de la nueva tarea|Objetivo da nova tarefa
要完成什么工作|Que faut-il accomplir ?|¿Qué hay que hacer?|O que precisa ser feito?
写下目标、读者和交付要求。|Précisez l’objectif, le public et le résultat attendu.|Indica el objetivo, el público y el resultado esperado.|Informe o objetivo, o público e o resultado esperado.
下一步行动|Prochaine action|Próxima acción|Próxima ação
团队|Équipe|Equipo|Equipe
配置|Configurer|Configurar|Configurar
主模型|Modèle principal|Modelo principal|Modelo principal
默认连接|Connexion par défaut|Conexión predeterminada|Conexão padrão
连接模型|Connecter un modèle|Conectar un modelo|Conectar um modelo
选择模型连接|Choisir une connexion|Elegir conexión|Escolher conexão
配置模型连接|Configurer une connexion|Configurar conexión|Configurar conexão
模型配置快照|Instantané de la configuration des modèles|Instantánea de la configuración de modelos|Instantâneo da configuração de modelos
模型调用|Appels au modèle|Llamadas al modelo|Chamadas ao modelo
使用模型|Modèle utilisé|Modelo utilizado|Modelo utilizado
无需模型连接|Aucun modèle nécessaire|No requiere ningún modelo|Nenhum modelo necessário
独立|Indépendant|Independiente|Independente
参与|Participation|Participación|Participação
协作|Collaboration|Colaboración|Colaboração
执行方式|Mode d’exécution|Modo de ejecución|Modo de execução
开始执行|Lancer l’exécution|Iniciar ejecución|Iniciar execução
取消执行|Annuler l’exécution|Cancelar ejecución|Cancelar execução
继续未完成的步骤|Reprendre les étapes inachevées|Continuar con los pasos pendientes|Continuar as etapas pendentes
正在执行任务|Tâche en cours d’exécution|Ejecutando la tarea|Executando a tarefa
执行记录|Historique d’exécution|Historial de ejecución|Histórico de execução
运行日志|Journal d’exécution|Registro de ejecución|Registro de execução
模型|Modèle|Modelo|Modelo
正在等待模型|En attente du modèle|Esperando al modelo|Aguardando o modelo
已完成|Terminé|Completado|Concluído
未开始|Non commencé|Sin empezar|Não iniciado
执行中|En cours d’exécution|En ejecución|Em execução
等待中|En attente|En espera|Em espera
待采纳|À valider|Por aprobar|A aprovar
已交付|Livré|Entregado|Entregue
部分完成|Terminé en partie|Completado en parte|Concluído em parte
已暂停|En pause|En pausa|Em pausa
已取消|Annulé|Cancelado|Cancelado
已失败|Échec|Fallido|Falhou
失败|Échec|Fallido|Falhou
成功|Réussi|Correcto|Bem-sucedido
暂停|Mettre en pause|Pausar|Pausar
取消|Annuler|Cancelar|Cancelar
恢复|Restaurer|Restaurar|Restaurar
重试|Réessayer|Reintentar|Tentar novamente
复制任务|Dupliquer la tâche|Duplicar tarea|Duplicar tarefa
管理|Gérer|Gestionar|Gerenciar
工作区|Espace de travail|Espacio de trabajo|Área de trabalho
本地工作区|Espace de travail local|Espacio de trabajo local|Área de trabalho local
临时工作台|Espace temporaire|Espacio temporal|Área temporária
切换工作区|Changer d’espace de travail|Cambiar de espacio de trabajo|Trocar de área de trabalho
打开工作区|Ouvrir un espace de travail|Abrir espacio de trabajo|Abrir área de trabalho
打开其他目录|Ouvrir un autre dossier|Abrir otra carpeta|Abrir outra pasta
材料|Documents|Materiales|Materiais
选择材料|Choisir des documents|Elegir materiales|Escolher materiais
粘贴材料|Coller un document|Pegar material|Colar material
添加材料|Ajouter le document|Añadir material|Adicionar material
材料名称|Nom du document|Nombre del material|Nome do material
手动材料|Document ajouté à la main|Material añadido a mano|Material adicionado manualmente
请输入材料正文|Saisissez le texte du document|Escribe el texto del material|Digite o texto do material
读取选中材料|Lire les documents sélectionnés|Leer materiales seleccionados|Ler materiais selecionados
粘贴会议记录、数据或项目资料|Collez un compte rendu, des données ou des informations sur le projet|Pega actas de reunión, datos o información del proyecto|Cole atas de reunião, dados ou informações do projeto
来源|Source|Fuente|Fonte
来源快照|Instantané des sources|Instantánea de las fuentes|Instantâneo das fontes
任务与来源|Tâche et sources|Tarea y fuentes|Tarefa e fontes
整理项目周报|Préparer le rapport hebdomadaire|Preparar el informe semanal|Preparar o relatório semanal
提炼会议行动项|Extraire les actions d’une réunion|Extraer las tareas de una reunión|Extrair as ações de uma reunião
核对数据与风险|Vérifier les données et les risques|Revisar datos y riesgos|Verificar dados e riscos
交付成果|Livrables|Entregables|Entregas
暂无交付成果|Aucun livrable pour l’instant|Aún no hay entregables|Ainda não há entregas
交付草稿|Brouillon du livrable|Borrador del entregable|Rascunho da entrega
尚未生成交付草稿|Aucun brouillon de livrable pour l’instant|Aún no hay borrador del entregable|Ainda não há rascunho da entrega
打开新草稿|Ouvrir un nouveau brouillon|Abrir nuevo borrador|Abrir novo rascunho
编辑交付草稿|Modifier le brouillon du livrable|Editar borrador del entregable|Editar rascunho da entrega
导出交付文件|Exporter le livrable|Exportar entregable|Exportar entrega
运行交付检查|Vérifier le livrable|Comprobar entregable|Verificar entrega
交付检查已完成|Vérification du livrable terminée|Comprobación del entregable terminada|Verificação da entrega concluída
上次交付检查|Dernière vérification du livrable|Última comprobación del entregable|Última verificação da entrega
比较并写回材料|Comparer et mettre à jour le document|Comparar y actualizar el material|Comparar e atualizar o material
还原原文|Restaurer l’original|Restaurar original|Restaurar original
已还原原文|Original restauré|Original restaurado|Original restaurado
工作区原文件|Fichier d’origine de l’espace de travail|Archivo original del espacio de trabajo|Arquivo original da área de trabalho
工作区修订|Révisions dans l’espace de travail|Revisiones en el espacio de trabajo|Revisões na área de trabalho
确认差异并继续|Confirmer les différences et continuer|Confirmar diferencias y continuar|Confirmar diferenças e continuar
对照版本|Version à comparer|Versión de comparación|Versão de comparação
原版本|Version d’origine|Versión original|Versão original
新版本|Nouvelle version|Versión nueva|Nova versão
人工修订|Révision manuelle|Revisión manual|Revisão manual
保存新版本|Enregistrer la nouvelle version|Guardar versión nueva|Salvar nova versão
两个版本的正文相同。|Le texte des deux versions est identique.|El texto de ambas versiones es idéntico.|O texto das duas versões é idêntico.
文件格式|Format de fichier|Formato de archivo|Formato do arquivo
文档|Document|Documento|Documento
表格|Feuille de calcul|Hoja de cálculo|Planilha
演示稿|Présentation|Presentación|Apresentação
纯文本|Texte brut|Texto sin formato|Texto sem formatação
在文件夹中显示|Afficher dans le dossier|Mostrar en la carpeta|Mostrar na pasta
选择保存位置|Choisir où enregistrer|Elegir dónde guardar|Escolher onde salvar
材料插件|Extensions pour documents|Complementos para materiales|Extensões para materiais
安装材料插件|Installer une extension pour documents|Instalar complemento para materiales|Instalar extensão para materiais
插件|Extensions|Complementos|Extensões
新建材料插件|Nouvelle extension pour documents|Nuevo complemento para materiales|Nova extensão para materiais
新建插件|Nouvelle extension|Nuevo complemento|Nova extensão
插件名称|Nom de l’extension|Nombre del complemento|Nome da extensão
创建插件|Créer l’extension|Crear complemento|Criar extensão
安装并启用|Installer et activer|Instalar y activar|Instalar e ativar
启用|Activer|Activar|Ativar
停用|Désactiver|Desactivar|Desativar
已启用|Activé|Activado|Ativado
已停用|Désactivé|Desactivado|Desativado
已启用插件|Extensions activées|Complementos activados|Extensões ativadas
允许使用的插件|Extensions autorisées|Complementos permitidos|Extensões permitidas
运行|Exécuter|Ejecutar|Executar
可用能力|Fonctions disponibles|Funciones disponibles|Funções disponíveis
调用次数上限|Limite d’appels|Límite de llamadas|Limite de chamadas
累计模型调用上限|Limite totale d’appels au modèle|Límite total de llamadas al modelo|Limite total de chamadas ao modelo
职责|Responsabilités|Responsabilidades|Responsabilidades
本地材料整理|Traitement local des documents|Procesamiento local de materiales|Processamento local de materiais
本地整理|Traitement local|Procesamiento local|Processamento local
编辑|Modifier|Editar|Editar
查看|Voir|Ver|Ver
保存|Enregistrer|Guardar|Salvar
保存名称|Enregistrer le nom|Guardar nombre|Salvar nome
删除|Supprimer|Eliminar|Excluir
导出|Exporter|Exportar|Exportar
导入|Importer|Importar|Importar
关闭|Fermer|Cerrar|Fechar
还原|Restaurer|Restaurar|Restaurar
重命名|Renommer|Cambiar nombre|Renomear
名称|Nom|Nombre|Nome
正文|Texte|Texto|Texto
标签|Étiquettes|Etiquetas|Etiquetas
身份|Identité|Identidad|Identidade
来源作品|Monde d’origine|Mundo de origen|Mundo de origem
作品资料|Informations sur le monde|Información del mundo|Informações do mundo
作品名称|Titre du monde|Título del mundo|Título do mundo
作者|Auteur|Autor|Autor
玩家身份|Identité du joueur|Identidad del jugador|Identidade do jogador
作品简介|Synopsis|Sinopsis|Sinopse
角色|Personnages|Personajes|Personagens
剧情|Récit|Trama|Trama
素材|Médias|Recursos|Mídia
发布|Publier|Publicar|Publicar
我的草稿|Mes brouillons|Mis borradores|Meus rascunhos
‹  我的草稿|‹  Mes brouillons|‹  Mis borradores|‹  Meus rascunhos
＋ 新建作品|+ Nouveau monde|+ Nuevo mundo|+ Novo mundo
新建作品|Nouveau monde|Nuevo mundo|Novo mundo
创建空白草稿|Créer un brouillon vierge|Crear borrador en blanco|Criar rascunho em branco
从原创模板开始|Partir d’un exemple|Empezar con un ejemplo|Começar com um exemplo
写下你的第一个开场|Écrivez votre première scène|Escribe tu primera escena|Escreva sua primeira cena
从一段文字开始，给读者一个选择。|Commencez par quelques lignes, puis offrez un choix au lecteur.|Empieza con unas líneas y ofrece una elección al lector.|Comece com algumas linhas e ofereça uma escolha ao leitor.
书架作品|Mondes de la bibliothèque|Mundos de la estantería|Mundos da estante
继续创作|Reprendre l’écriture|Seguir escribiendo|Continuar escrevendo
编辑副本|Modifier une copie|Editar una copia|Editar uma cópia
简易|Simple|Sencillo|Simples
高级|Avancé|Avanzado|Avançado
编辑模式|Mode d’édition|Modo de edición|Modo de edição
互动作品草稿|Brouillon d’histoire interactive|Borrador de historia interactiva|Rascunho de história interativa
草稿已保存|Brouillon enregistré|Borrador guardado|Rascunho salvo
正在保存…|Enregistrement…|Guardando…|Salvando…
草稿保存失败|Impossible d’enregistrer le brouillon|No se pudo guardar el borrador|Não foi possível salvar o rascunho
选择封面|Choisir une couverture|Elegir portada|Escolher capa
移除封面|Retirer la couverture|Quitar portada|Remover capa
角色名册|Liste des personnages|Lista de personajes|Lista de personagens
＋ 添加角色|+ Ajouter un personnage|+ Añadir personaje|+ Adicionar personagem
添加角色|Ajouter un personnage|Añadir personaje|Adicionar personagem
角色姓名|Nom du personnage|Nombre del personaje|Nome do personagem
角色身份|Identité du personnage|Identidad del personaje|Identidade do personagem
角色设定|Description du personnage|Descripción del personaje|Descrição do personagem
相遇后的共同记忆|Souvenir partagé après la rencontre|Recuerdo compartido tras el encuentro|Memória compartilhada após o encontro
隐藏信息|Informations cachées|Información oculta|Informações ocultas
已知信息|Informations connues|Información conocida|Informações conhecidas
别名|Alias|Alias|Nomes alternativos
选择头像|Choisir un avatar|Elegir avatar|Escolher avatar
移除头像|Retirer l’avatar|Quitar avatar|Remover avatar
移除角色|Retirer le personnage|Quitar personaje|Remover personagem
素材库|Médiathèque|Biblioteca de recursos|Biblioteca de mídia
素材名称|Nom du média|Nombre del recurso|Nome da mídia
＋ 导入素材|+ Importer des médias|+ Importar recursos|+ Importar mídia
还没有素材。每个文件最多 8 MiB。|Aucun média pour l’instant. 8 Mio maximum par fichier.|Aún no hay recursos. Máximo 8 MiB por archivo.|Ainda não há mídia. Máximo de 8 MiB por arquivo.
导入的图片和音频会随世界书一起导出。|Les images et les sons importés sont exportés avec le livre-monde.|Las imágenes y los audios importados se exportan con el libro-mundo.|As imagens e os áudios importados são exportados com o livro-mundo.
开场节点|Scène d’ouverture|Escena inicial|Cena de abertura
剧情节点|Scènes|Escenas|Cenas
故事正文|Texte de l’histoire|Texto de la historia|Texto da história
节点标题|Titre de la scène|Título de la escena|Título da cena
结局节点|Scène finale|Escena final|Cena final
开场|Ouverture|Comienzo|Abertura
结局|Fin|Final|Final
在此相遇|Rencontres dans cette scène|Encuentros en esta escena|Encontros nesta cena
节点素材|Médias de la scène|Recursos de la escena|Mídia da cena
＋ 添加节点|+ Ajouter une scène|+ Añadir escena|+ Adicionar cena
移除节点|Retirer la scène|Quitar escena|Remover cena
读者选项|Choix du lecteur|Opciones del lector|Opções do leitor
选项文字|Texte du choix|Texto de la opción|Texto da opção
前往节点|Mène à la scène|Lleva a la escena|Leva à cena
选择目标|Choisir la destination|Elegir destino|Escolher destino
＋ 添加选项|+ Ajouter un choix|+ Añadir opción|+ Adicionar opção
移除选项|Retirer le choix|Quitar opción|Remover opção
创建相连的下一节点|Créer la scène suivante|Crear la escena siguiente|Criar a próxima cena
设置条件与效果|Définir les conditions et effets|Definir condiciones y efectos|Definir condições e efeitos
编辑条件与效果|Modifier les conditions et effets|Editar condiciones y efectos|Editar condições e efeitos
条件与效果|Conditions et effets|Condiciones y efectos|Condições e efeitos
前置条件|Conditions requises|Condiciones previas|Condições prévias
选择后的变量|Variables après le choix|Variables tras la elección|Variáveis após a escolha
应用设置|Appliquer les paramètres|Aplicar ajustes|Aplicar configurações
从此处试玩|Tester à partir d’ici|Probar desde aquí|Testar a partir daqui
试玩作品|Tester le monde|Probar mundo|Testar mundo
草稿试玩|Tester le brouillon|Probar borrador|Testar rascunho
试玩变量|État des variables|Estado de las variables|Estado das variáveis
已抵达结局|Vous avez atteint la fin|Has llegado al final|Você chegou ao final
重新试玩|Recommencer le test|Reiniciar prueba|Reiniciar teste
结束试玩|Terminer le test|Terminar prueba|Encerrar teste
保存测试档|Enregistrer la partie de test|Guardar partida de prueba|Salvar jogo de teste
继续测试档|Reprendre la partie de test|Continuar partida de prueba|Continuar jogo de teste
应用测试变量|Appliquer les variables de test|Aplicar variables de prueba|Aplicar variáveis de teste
测试变量|Variables de test|Variables de prueba|Variáveis de teste
返回上一步|Revenir à l’étape précédente|Volver al paso anterior|Voltar à etapa anterior
保留恢复点|Créer un point de restauration|Crear punto de restauración|Criar ponto de restauração
恢复草稿|Restaurer le brouillon|Restaurar borrador|Restaurar rascunho
撤销|Annuler|Deshacer|Desfazer
重做|Rétablir|Rehacer|Refazer
另存草稿副本|Dupliquer le brouillon|Duplicar borrador|Duplicar rascunho
辅助写作|Aide à l’écriture|Ayuda para escribir|Ajuda para escrever
写作要求|Consignes d’écriture|Indicaciones de escritura|Instruções de escrita
生成建议|Générer des suggestions|Generar sugerencias|Gerar sugestões
建议正文（可编辑）|Texte suggéré (modifiable)|Texto sugerido (editable)|Texto sugerido (editável)
追加到节点正文|Ajouter au texte de la scène|Añadir al texto de la escena|Adicionar ao texto da cena
草稿尚未变更。|Le brouillon n’a pas encore été modifié.|El borrador aún no ha cambiado.|O rascunho ainda não foi alterado.
正在生成建议…|Génération des suggestions…|Generando sugerencias…|Gerando sugestões…
版本与发布|Versions et publication|Versiones y publicación|Versões e publicação
当前版本号|Numéro de version actuel|Número de versión actual|Número da versão atual
更新说明|Notes de version|Notas de la versión|Notas da versão
检查作品|Vérifier le monde|Comprobar mundo|Verificar mundo
导出 .ltworld|Exporter en .ltworld|Exportar .ltworld|Exportar .ltworld
发布至本地书架|Publier dans la bibliothèque locale|Publicar en la estantería local|Publicar na estante local
确认发布|Confirmer la publication|Confirmar publicación|Confirmar publicação
已发布版本|Versions publiées|Versiones publicadas|Versões publicadas
导出此版|Exporter cette version|Exportar esta versión|Exportar esta versão
作品校验通过|Vérification réussie|Comprobación superada|Verificação bem-sucedida
需要修正|À corriger|Por corregir|A corrigir
前往修改|Aller à l’erreur|Ir al error|Ir para o erro
确认导入|Confirmer l’importation|Confirmar importación|Confirmar importação
确认移除|Confirmer le retrait|Confirmar eliminación|Confirmar remoção
移除|Retirer|Quitar|Remover
另存为独立作品|Enregistrer comme monde distinct|Guardar como mundo independiente|Salvar como mundo independente
允许读者改编作品|Autoriser les lecteurs à adapter ce monde|Permitir que los lectores adapten este mundo|Permitir que os leitores adaptem este mundo
世界与规则|Monde et règles|Mundo y reglas|Mundo e regras
开场与身份|Ouvertures et identité|Comienzos e identidad|Aberturas e identidade
配置开场|Configurer les ouvertures|Configurar comienzos|Configurar aberturas
添加身份字段|Ajouter un champ d’identité|Añadir campo de identidad|Adicionar campo de identidade
世界条目|Fiches du monde|Fichas del mundo|Fichas do mundo
添加条目|Ajouter une fiche|Añadir ficha|Adicionar ficha
批量导入|Importer par lots|Importar por lotes|Importar em lote
状态面板|Panneaux d’état|Paneles de estado|Painéis de estado
添加面板|Ajouter un panneau|Añadir panel|Adicionar painel
叙事与阅读|Narration et lecture|Narración y lectura|Narração e leitura
配置叙事|Configurer la narration|Configurar narración|Configurar narração
制作工具|Outils de création|Herramientas de creación|Ferramentas de criação
比较发行版本|Comparer les versions publiées|Comparar versiones publicadas|Comparar versões publicadas
转换旧作资料|Convertir d’anciens contenus|Convertir contenido antiguo|Converter conteúdo antigo
开场方式|Mode d’ouverture|Tipo de comienzo|Tipo de abertura
开场配置|Paramètres des ouvertures|Ajustes de los comienzos|Configurações das aberturas
玩家选择|Au choix du joueur|A elección del jugador|À escolha do jogador
叙事设置|Paramètres de narration|Ajustes de narración|Configurações de narração
叙事方式|Mode de narration|Modo de narración|Modo de narração
手写分支|Branches écrites par l’auteur|Ramas escritas por el autor|Ramificações escritas pelo autor
手写与自由行动|Branches écrites et actions libres|Ramas escritas y acciones libres|Ramificações escritas e ações livres
自由叙事|Narration libre|Narración libre|Narração livre
节点叙事方式|Mode de narration de la scène|Modo de narración de la escena|Modo de narração da cena
继承作品设置|Utiliser les paramètres du monde|Usar los ajustes del mundo|Usar as configurações do mundo
正文主题|Thème de lecture|Tema de lectura|Tema de leitura
默认主题|Thème par défaut|Tema predeterminado|Tema padrão
纸本|Papier|Papel|Papel
夜读|Lecture de nuit|Lectura nocturna|Leitura noturna
叙事视角|Point de vue narratif|Punto de vista narrativo|Ponto de vista narrativo
文风|Style d’écriture|Estilo de escritura|Estilo de escrita
回复结构|Structure des réponses|Estructura de las respuestas|Estrutura das respostas
记忆预算（轮）|Mémoire conservée (tours)|Memoria conservada (turnos)|Memória mantida (turnos)
作品语言|Langue de l’histoire|Idioma de la historia|Idioma da história
游玩说明|Instructions de jeu|Instrucciones de juego|Instruções de jogo
面板名称|Nom du panneau|Nombre del panel|Nome do painel
身份字段|Champ d’identité|Campo de identidad|Campo de identidade
字段名称|Nom du champ|Nombre del campo|Nome do campo
开局必填|Obligatoire au départ|Obligatorio al empezar|Obrigatório ao começar
优先级|Priorité|Prioridad|Prioridade
可见范围|Visibilité|Visibilidad|Visibilidade
玩家与叙事者|Joueur et narrateur|Jugador y narrador|Jogador e narrador
仅叙事者|Narrateur uniquement|Solo el narrador|Somente o narrador
仅作者|Auteur uniquement|Solo el autor|Somente o autor
关联条目|Fiches liées|Fichas relacionadas|Fichas relacionadas
触发条件|Conditions de déclenchement|Condiciones de activación|Condições de ativação
版本差异|Différences entre versions|Diferencias entre versiones|Diferenças entre versões
比较版本|Comparer avec la version|Comparar con la versión|Comparar com a versão
转换报告|Rapport de conversion|Informe de conversión|Relatório de conversão
加入草稿|Ajouter au brouillon|Añadir al borrador|Adicionar ao rascunho
无|Aucun|Ninguno|Nenhum
返回|Retour|Volver|Voltar
简体中文|Chinois simplifié|Chino simplificado|Chinês simplificado
英文|Anglais|Inglés|Inglês
语言|Langue|Idioma|Idioma
打开|Ouvrir|Abrir|Abrir
确认|Confirmer|Confirmar|Confirmar
正在加载|Chargement…|Cargando…|Carregando…
保存设置|Enregistrer les paramètres|Guardar ajustes|Salvar configurações
快速前往|Aller à|Ir a|Ir para
查找入口|Rechercher une destination|Buscar un destino|Buscar um destino
模型连接|Connexions aux modèles|Conexiones a modelos|Conexões com modelos
界面语言|Langue de l’interface|Idioma de la interfaz|Idioma da interface
界面缩放|Taille de l’interface|Tamaño de la interfaz|Tamanho da interface
阅读与外观|Lecture et apparence|Lectura y apariencia|Leitura e aparência
备份与资料|Sauvegardes et données|Copias de seguridad y datos|Backups e dados
近期记录|Activité récente|Actividad reciente|Atividade recente
减少界面动效|Réduire les animations|Reducir animaciones|Reduzir animações
添加模型连接|Ajouter une connexion|Añadir conexión|Adicionar conexão
生成语言|Langue des textes générés|Idioma de los textos generados|Idioma dos textos gerados
导出个人备份|Exporter une sauvegarde personnelle|Exportar copia de seguridad personal|Exportar backup pessoal
从备份恢复|Restaurer une sauvegarde|Restaurar copia de seguridad|Restaurar backup
打开目录|Ouvrir le dossier|Abrir carpeta|Abrir pasta
查看恢复点|Voir les points de restauration|Ver puntos de restauración|Ver pontos de restauração
世界叙事|Narration des mondes|Narración de los mundos|Narração dos mundos
办公主模型|Modèle principal de l’espace de travail|Modelo principal del espacio de trabajo|Modelo principal da área de trabalho
创作辅助|Assistant d’écriture|Asistente de escritura|Assistente de escrita
测试|Tester|Probar|Testar
使用第一个连接|Utiliser la première connexion|Usar la primera conexión|Usar a primeira conexão
模块默认模型|Modèles par défaut|Modelos predeterminados|Modelos padrão
个人备份|Sauvegarde personnelle|Copia de seguridad personal|Backup pessoal
保存连接|Enregistrer la connexion|Guardar conexión|Salvar conexão
连接名称|Nom de la connexion|Nombre de la conexión|Nome da conexão
模型名称|Nom du modèle|Nombre del modelo|Nome do modelo
最近的模型调用|Derniers appels aux modèles|Últimas llamadas a modelos|Últimas chamadas aos modelos
受邀人物与聊天|Personnages invités et conversations|Personajes invitados y chats|Personagens convidados e conversas
创作草稿|Brouillons d’histoires|Borradores de historias|Rascunhos de histórias
办公任务、材料摘录与成果记录|Tâches, extraits de documents et livrables|Tareas, extractos de materiales y entregables|Tarefas, trechos de materiais e entregas
每天首次启动保存恢复点|Créer un point de restauration au premier lancement de la journée|Crear un punto de restauración en el primer inicio del día|Criar um ponto de restauração na primeira inicialização do dia
待运行|À exécuter|Por ejecutar|A executar
进行中|En cours|En curso|Em andamento
执行失败|Échec de l’exécution|Error de ejecución|Falha na execução
已中断|Interrompu|Interrumpido|Interrompido
已跳过|Ignoré|Omitido|Ignorado
素材清单|Liste des médias|Lista de recursos|Arquivos de mídia
创作许可说明|Notes sur la licence|Notas sobre la licencia|Notas sobre a licença
数值增减|Augmenter ou diminuer des valeurs|Aumentar o reducir valores|Aumentar ou diminuir valores
填入交信规则模板|Insérer l’exemple « lettre remise »|Insertar el ejemplo «carta entregada»|Inserir o exemplo “carta entregue”
版本详情|Détails de la version|Detalles de la versión|Detalhes da versão
对应存档|Parties associées|Partidas asociadas|Jogos salvos associados
创建副本|Créer une copie|Crear copia|Criar cópia
候选类型|Type de suggestion|Tipo de sugerencia|Tipo de sugestão
开场候选|Idées d’ouverture|Ideas para el comienzo|Ideias de abertura
人物语气|Ton du personnage|Tono del personaje|Tom do personagem
世界设定|Univers|Ambientación|Ambientação
校对建议|Relecture du texte|Corrección del texto|Revisão do texto
比较候选|Comparer les suggestions|Comparar sugerencias|Comparar sugestões
对照原稿|Comparer avec l’original|Comparar con el original|Comparar com o original
替换选中原文|Remplacer le passage sélectionné|Reemplazar el texto seleccionado|Substituir o trecho selecionado
放弃建议|Rejeter la suggestion|Descartar sugerencia|Descartar sugestão
追加到当前条目|Ajouter à la fiche actuelle|Añadir a la ficha actual|Adicionar à ficha atual
搜索条目|Rechercher une fiche|Buscar fichas|Buscar fichas
查找名称、别名或正文|Rechercher un nom, un alias ou un texte|Buscar por nombre, alias o texto|Buscar por nome, nome alternativo ou texto
测试自由行动|Tester une action libre|Probar una acción libre|Testar uma ação livre
推进手写回合|Continuer avec ce résultat|Continuar con este resultado|Continuar com este resultado
测试模型叙事|Tester la narration du modèle|Probar la narración del modelo|Testar a narração do modelo
`,
);
