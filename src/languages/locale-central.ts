/*
 * Supplies the German, Russian and Arabic wording of the interface as one block of text, which is
 * handed to `readRows` once, when the module loads, and exported as `central`. Each line of the
 * block is a row of four cells divided by `|`: the interface's own wording, nearly always Chinese,
 * then one translation for each language code. Nothing but position ties a translation to its
 * language, so the order of the codes and the order of the cells have to change together. The rows
 * cover the shelf and stories, chats, the work area, the writing workshop and the settings.
 */
import { readRows } from "./locale-rows";

export const central = readRows(
  ["de", "ru", "ar"],
  `汐屿轮回|Welten|Миры|العوالم
vozi|Gefährten|Спутники|الرفاق
澜庭办公~工作区|Arbeitsbereich|Рабочая область|مساحة العمل
创作工坊|Schreibwerkstatt|Мастерская|ورشة الكتابة
创作|Erstellen|Создание|إنشاء
澜庭汐屿|Lanting Worlds|Миры Ланьтин|عوالم لانتينغ
本机资料库|Lokale Bibliothek|Локальная библиотека|المكتبة المحلية
设置|Einstellungen|Настройки|الإعدادات
模型设置|Modelleinstellungen|Настройки моделей|إعدادات النماذج
通用设置|Allgemeine Einstellungen|Общие настройки|الإعدادات العامة
作品书架~书架|Regal|Полка|الرف
全部作品|Alle Welten|Все миры|كل العوالم
最近游玩|Zuletzt gespielt|Недавно запущенные|لُعبت مؤخرًا
最近添加|Zuletzt hinzugefügt|Недавно добавленные|أُضيفت مؤخرًا
推荐顺序|Empfohlene Reihenfolge|Рекомендуемый порядок|الترتيب المقترح
搜索书名、作者|Titel oder Autor suchen|Название или автор|ابحث بالعنوان أو المؤلف
查找角色或存档|Figur oder Spielstand suchen|Персонаж или сохранение|ابحث عن شخصية أو ملف حفظ
搜索作品|Welten suchen|Поиск миров|البحث عن عالم
搜索经历|Verlauf durchsuchen|Поиск по ходам|البحث في السجل
收藏~收藏作品|Favoriten|Избранное|المفضلة
取消收藏|Aus Favoriten entfernen|Убрать из избранного|إزالة من المفضلة
查看作品|Welt ansehen|Подробнее о мире|عرض العالم
全部|Alle|Все|الكل
我的存档|Meine Spielstände|Мои сохранения|ملفات الحفظ
继续上次游玩|Weiterspielen|Продолжить игру|متابعة اللعب
新开存档|Neuer Spielstand|Новое сохранение|ملف حفظ جديد
存档名称|Name des Spielstands|Название сохранения|اسم ملف الحفظ
进入故事|Geschichte beginnen|Начать историю|بدء القصة
选择开场|Einstieg wählen|Выбор вступления|اختيار الافتتاحية
卷首|Prolog|Пролог|التمهيد
你的身份|Eigene Rolle|Ваша роль|هويتك
返回书架~前往书架|Zum Regal|К полке|الانتقال إلى الرف
随机开场|Zufälliger Einstieg|Случайное вступление|افتتاحية عشوائية
固定开场|Fester Einstieg|Заданное вступление|افتتاحية ثابتة
选择作品|Welt wählen|Выбор мира|اختيار العالم
进入|Beginnen|Начать|بدء
继续|Fortsetzen|Продолжить|متابعة
上次保存|Zuletzt gespeichert|Сохранено|آخر حفظ
继续执行|Ausführung fortsetzen|Продолжить выполнение|متابعة التنفيذ
作品版本|Version der Welt|Версия мира|إصدار العالم
检查版本|Version prüfen|Проверить версию|التحقق من الإصدار
管理作品|Welt verwalten|Действия с миром|إدارة العالم
作品数据|Daten der Welt|Данные мира|بيانات العالم
归档|Ins Archiv|В архив|إلى الأرشيف
从书架归档|Ins Archiv verschieben|Переместить в архив|نقل إلى الأرشيف
恢复到书架|Zurück ins Regal stellen|Вернуть на полку|إعادة إلى الرف
卸载作品~卸载书架中的作品|Aus dem Regal entfernen|Удалить с полки|إزالة من الرف
卸载本机书架版本|Lokale Versionen entfernen|Удалить локальные версии|إزالة الإصدارات المحلية
书架还是空的|Das Regal ist noch leer|Полка пока пуста|الرف فارغ حتى الآن
导入作品|Welt importieren|Импортировать мир|استيراد عالم
导入世界书|Weltenbuch importieren|Импортировать книгу мира|استيراد كتاب عالم
打开创作工坊|Schreibwerkstatt öffnen|Открыть мастерскую|فتح ورشة الكتابة
没有匹配的作品|Keine passenden Welten|Подходящих миров нет|لا توجد عوالم مطابقة
可以更换关键词或题材。|Vielleicht hilft ein anderes Stichwort oder Genre.|Попробуйте другое слово или жанр.|جرّب كلمة أخرى أو نوعًا آخر.
阅读偏好|Leseeinstellungen|Настройки чтения|تفضيلات القراءة
当前章节|Kapitel|Глава|الفصل الحالي
此刻的故事|In diesem Moment|Сейчас в истории|في هذه اللحظة
本篇已完结|Diese Geschichte ist zu Ende|История завершена|انتهت هذه القصة
剧情状态|Stand der Handlung|Состояние сюжета|حالة الأحداث
已达成|Erreicht|Достигнуто|تحقق
未达成|Noch nicht erreicht|Не достигнуто|لم يتحقق
回顾这一程|Rückblick|Вспомнить пройденный путь|استعراض الرحلة
回合|Runde|Ход|الجولة
相遇角色~已相遇的角色|Begegnungen|Встречи|اللقاءات
经历与分支|Verlauf und Zweige|Ходы и ветки|السجل والفروع
尚未相遇~你们还未相遇|Noch keine Begegnung|Встреч пока не было|لا لقاءات بعد
新分支名称|Name des neuen Zweigs|Название новой ветки|اسم الفرع الجديد
建立并进入分支|Zweig erstellen und öffnen|Создать и открыть ветку|إنشاء الفرع وفتحه
从此分支~从此回合建立分支|Hier verzweigen|Новая ветка отсюда|التفرع من هنا
分支|Zweig|Ветка|فرع
设置检查点|Lesezeichen|Добавить закладку|إضافة إشارة مرجعية
保存检查点|Lesezeichen speichern|Сохранить закладку|حفظ الإشارة المرجعية
检查点名称|Name des Lesezeichens|Название закладки|اسم الإشارة المرجعية
检查点已保存|Lesezeichen gespeichert|Закладка сохранена|تم حفظ الإشارة المرجعية
选择存档|Spielstand wählen|Выбор сохранения|اختيار ملف الحفظ
重命名存档|Spielstand umbenennen|Переименовать сохранение|إعادة تسمية ملف الحفظ
改写并分支~改写并建立新分支|Ändern und verzweigen|Изменить в новой ветке|التعديل في فرع جديد
改写玩家行动|Aktion ändern|Изменить действие|تعديل التصرف
本回合原文|Text dieser Runde|Текст этого хода|نص هذه الجولة
进入重演分支|Im neuen Zweig weiterspielen|Продолжить в новой ветке|المتابعة في الفرع الجديد
重演|Neu spielen|Переиграть|إعادة اللعب
自由行动|Freie Aktion|Свободное действие|تصرف حر
自由行动与手写续章|Frei handeln oder selbst weiterschreiben|Свободное действие или своё продолжение|تصرف حر أو تتمة بقلمك
写下你想尝试的行动|Aktion beschreiben|Опишите, что хотите сделать|اكتب ما تود فعله
先写下你想尝试的行动|Zuerst eine Aktion beschreiben|Сначала опишите, что хотите сделать|اكتب أولًا ما تود فعله
手写一个回合|Runde selbst schreiben|Написать ход вручную|كتابة جولة بنفسك
手写结果|Ergebnis selbst schreiben|Написать итог вручную|كتابة النتيجة بنفسك
手写|Selbst geschrieben|Вручную|كتابة يدوية
行动结果|Ergebnis der Aktion|Итог действия|نتيجة التصرف
你的行动|Eigene Aktion|Ваше действие|تصرفك
写入存档|In den Spielstand übernehmen|Записать в сохранение|إضافة إلى ملف الحفظ
由模型续写|Vom Modell fortsetzen lassen|Продолжить с помощью модели|إكمال القصة بالنموذج
模型连接失败，行动草稿已保留|Keine Verbindung zum Modell. Der Entwurf der Aktion bleibt erhalten.|Не удалось связаться с моделью. Черновик действия сохранён.|تعذر الاتصال بالنموذج. ما زالت مسودة التصرف محفوظة.
尚未留下存档|Noch keine Spielstände|Сохранений пока нет|لا توجد ملفات حفظ بعد
最近任务|Letzte Aufgaben|Недавние задачи|أحدث المهام
管理羁绊|Kontakt verwalten|Управление контактом|إدارة جهة الاتصال
从存档邀请|Aus Spielstand einladen|Пригласить из сохранения|دعوة من ملف حفظ
建立羁绊|In Kontakt bleiben|Остаться на связи|البقاء على تواصل
邀请聊天|Zum Chat einladen|Пригласить в чат|دعوة إلى محادثة
尚未邀请角色|Noch keine Figur eingeladen|Вы ещё никого не пригласили|لم تدعُ أي شخصية بعد
尚未在此存档遇见这名角色|In diesem Spielstand gab es noch keine Begegnung mit dieser Figur|В этом сохранении вы ещё не встречали этого персонажа|لم تلتقِ بهذه الشخصية في ملف الحفظ هذا بعد
查找联系人|Kontakt suchen|Найти контакт|البحث عن جهة اتصال
联系人|Kontakte|Контакты|جهات الاتصال
已归档|Archiviert|В архиве|في الأرشيف
已归档的存档|Archivierte Spielstände|Сохранения в архиве|ملفات الحفظ المؤرشفة
尚无归档联系人~还没有归档的羁绊|Noch keine archivierten Kontakte|В архиве пока нет контактов|لا توجد جهات اتصال مؤرشفة بعد
打开vozi~打开聊天|Chat öffnen|Открыть чат|فتح المحادثة
给对方写一条消息|Nachricht schreiben|Напишите сообщение|اكتب رسالة
聊天记录|Chatverlauf|Переписка|سجل المحادثة
聊天消息|Chatnachricht|Сообщение в чате|رسالة في المحادثة
搜索聊天记录~搜索聊天|Chat durchsuchen|Поиск в переписке|البحث في المحادثة
导出聊天文本|Chat als Text exportieren|Экспортировать переписку|تصدير نص المحادثة
手写对话|Dialog selbst schreiben|Написать диалог вручную|كتابة الحوار بنفسك
保存对话|Dialog speichern|Сохранить диалог|حفظ الحوار
角色资料|Profil der Figur|Профиль персонажа|ملف الشخصية
来源存档|Ursprünglicher Spielstand|Исходное сохранение|ملف الحفظ الأصلي
来自作品~来源作品|Ursprungswelt|Исходный мир|العالم الأصلي
首次相遇|Erste Begegnung|Первая встреча|اللقاء الأول
回看初遇|Erste Begegnung ansehen|Вспомнить первую встречу|العودة إلى اللقاء الأول
共同记忆|Gemeinsame Erinnerungen|Общие воспоминания|الذكريات المشتركة
添加共同记忆~添加记忆|Erinnerung hinzufügen|Добавить воспоминание|إضافة ذكرى
更正共同记忆|Erinnerung korrigieren|Исправить воспоминание|تصحيح الذكرى
还没有共同记忆|Noch keine gemeinsamen Erinnerungen|Общих воспоминаний пока нет|لا ذكريات مشتركة بعد
角色可以记住的事情|Was die Figur in Erinnerung behält|Что запомнит персонаж|ما ستتذكره الشخصية
保存记忆|Erinnerung speichern|Сохранить воспоминание|حفظ الذكرى
删除记忆~删除这条共同记忆|Erinnerung löschen|Удалить воспоминание|حذف الذكرى
更正|Korrigieren|Исправить|تصحيح
置顶|Anheften|Закрепить|تثبيت
已置顶|Angeheftet|Закреплено|تم التثبيت
归档联系人|Kontakt archivieren|Переместить контакт в архив|أرشفة جهة الاتصال
还原联系人|Kontakt wiederherstellen|Вернуть контакт из архива|استعادة جهة الاتصال
删除羁绊~删除这段羁绊|Kontakt löschen|Удалить контакт|حذف جهة الاتصال
前往汐屿轮回~去汐屿轮回|Zu den Welten|К мирам|الانتقال إلى العوالم
从本回合识别人物|Figur aus dieser Runde hinzufügen|Добавить персонажа из этого хода|إضافة شخصية من هذه الجولة
核对人物的出场片段|Auftritt der Figur prüfen|Проверка появления персонажа|التحقق من ظهور الشخصية
确认相遇|Begegnung bestätigen|Подтвердить встречу|تأكيد اللقاء
停止生成|Generierung stoppen|Остановить генерацию|إيقاف التوليد
发送|Senden|Отправить|إرسال
先写一条消息|Zuerst eine Nachricht schreiben|Сначала напишите сообщение|اكتب رسالة أولًا
正在等待回复|Warten auf Antwort|Ожидание ответа|في انتظار الرد
正在回复|Antwort wird geschrieben|Пишет ответ|جارٍ كتابة الرد
发送失败，输入已保留|Senden fehlgeschlagen. Der Text bleibt erhalten.|Не удалось отправить. Текст сохранён.|تعذر الإرسال. ما زال النص محفوظًا.
办公导航|Navigation im Arbeitsbereich|Навигация по рабочей области|التنقل في مساحة العمل
任务台|Aufgaben|Задачи|المهام
任务|Aufgabe|Задача|مهمة
历史任务|Frühere Aufgaben|Прошлые задачи|المهام السابقة
布置任务|Aufgabe stellen|Поставить задачу|إسناد مهمة
新建|Neu|Создать|جديد
返回任务|Zurück zu den Aufgaben|Назад к задачам|العودة إلى المهام
任务目标|Ziel der Aufgabe|Цель задачи|هدف المهمة
新任务目标|Ziel der neuen Aufgabe|Цель новой задачи|هدف المهمة الجديدة
要完成什么工作|Was ist zu tun?|Что нужно сделать?|ما العمل المطلوب؟
写下目标、读者和交付要求。|Ziel, Zielgruppe und Anforderungen an das Ergebnis beschreiben.|Опишите цель, аудиторию и требования к результату.|اكتب الهدف والجمهور ومتطلبات المخرجات.
下一步行动|Nächste Aktion|Следующее действие|الخطوة التالية
团队|Team|Команда|الفريق
配置|Einrichten|Настроить|إعداد
主模型|Hauptmodell|Основная модель|النموذج الرئيسي
默认连接|Standardverbindung|Подключение по умолчанию|الاتصال الافتراضي
连接模型|Modell verbinden|Подключить модель|ربط نموذج
选择模型连接|Modellverbindung wählen|Выберите подключение к модели|اختيار اتصال النموذج
配置模型连接|Modellverbindung einrichten|Настроить подключение к модели|إعداد اتصال النموذج
模型配置快照|Verwendete Modelleinstellungen|Использованные настройки моделей|إعدادات النماذج المستخدمة
模型调用|Modellaufrufe|Вызовы модели|استدعاءات النموذج
使用模型|Verwendetes Modell|Используемая модель|النموذج المستخدم
无需模型连接|Keine Modellverbindung nötig|Подключение к модели не требуется|لا حاجة إلى اتصال بنموذج
独立|Eigenständig|Самостоятельно|مستقل
参与|Beteiligt|Участвует|مشارك
协作|Gemeinsam|Совместно|تعاوني
执行方式|Ausführungsart|Способ выполнения|طريقة التنفيذ
开始执行|Ausführung starten|Начать выполнение|بدء التنفيذ
取消执行|Ausführung abbrechen|Отменить выполнение|إلغاء التنفيذ
继续未完成的步骤|Offene Schritte fortsetzen|Продолжить незавершённые шаги|متابعة الخطوات غير المكتملة
正在执行任务|Aufgabe wird ausgeführt|Задача выполняется|جارٍ تنفيذ المهمة
执行记录|Ablauf|Ход выполнения|سجل التنفيذ
运行日志|Protokoll|Журнал|سجل التشغيل
模型|Modell|Модель|النموذج
正在等待模型|Warten auf das Modell|Ожидание модели|في انتظار النموذج
已完成|Abgeschlossen|Завершено|مكتمل
未开始|Nicht begonnen|Не начато|لم يبدأ
执行中~进行中|Läuft|Выполняется|قيد التنفيذ
等待中|Wartet|Ожидает|قيد الانتظار
待采纳|Übernahme ausstehend|Ожидает принятия|بانتظار الاعتماد
已交付|Geliefert|Сдано|تم التسليم
部分完成|Teilweise abgeschlossen|Завершено частично|مكتمل جزئيًا
已暂停|Pausiert|Приостановлено|متوقف مؤقتًا
已取消|Abgebrochen|Отменено|ملغى
已失败~失败~执行失败|Fehlgeschlagen|Ошибка|فشل
成功|Erfolgreich|Успешно|تم بنجاح
暂停|Pausieren|Приостановить|إيقاف مؤقت
取消|Abbrechen|Отмена|إلغاء
恢复~还原|Wiederherstellen|Восстановить|استعادة
重试|Erneut versuchen|Повторить попытку|إعادة المحاولة
复制任务|Aufgabe duplizieren|Копировать задачу|نسخ المهمة
管理|Verwalten|Управление|إدارة
本地工作区|Lokaler Arbeitsbereich|Локальная рабочая область|مساحة عمل محلية
临时工作台|Temporärer Arbeitsbereich|Временная рабочая область|مساحة عمل مؤقتة
切换工作区|Arbeitsbereich wechseln|Сменить рабочую область|تبديل مساحة العمل
打开工作区|Arbeitsbereich öffnen|Открыть рабочую область|فتح مساحة عمل
打开其他目录|Anderen Ordner öffnen|Открыть другую папку|فتح مجلد آخر
材料|Material|Материалы|المواد
选择材料|Material wählen|Выбрать материалы|اختيار المواد
粘贴材料|Material einfügen|Вставить материал|لصق مادة
添加材料|Material hinzufügen|Добавить материал|إضافة مادة
材料名称|Name des Materials|Название материала|اسم المادة
手动材料|Eingefügtes Material|Вставленный материал|مادة مضافة يدويًا
请输入材料正文|Zuerst den Text des Materials eingeben|Введите текст материала|أدخل نص المادة
读取选中材料|Ausgewähltes Material lesen|Чтение выбранных материалов|قراءة المواد المختارة
粘贴会议记录、数据或项目资料|Besprechungsnotizen, Daten oder Projektunterlagen einfügen|Вставьте протокол встречи, данные или материалы проекта|الصق محضر اجتماع أو بيانات أو وثائق مشروع
来源|Quelle|Источник|المصدر
来源快照|Verwendete Quellen|Использованные источники|المصادر المستخدمة
任务与来源|Aufgabe und Quellen|Задача и источники|المهمة والمصادر
整理项目周报|Wochenbericht zum Projekt erstellen|Составить недельный отчёт по проекту|إعداد التقرير الأسبوعي للمشروع
提炼会议行动项|Aufgaben aus der Besprechung ableiten|Выделить задачи по итогам встречи|استخلاص مهام الاجتماع
核对数据与风险|Daten und Risiken prüfen|Проверить данные и риски|مراجعة البيانات والمخاطر
交付成果|Ergebnisse|Результаты|المخرجات
暂无交付成果|Noch keine Ergebnisse|Результатов пока нет|لا مخرجات بعد
交付草稿|Ergebnisentwurf|Черновик результата|مسودة المخرجات
尚未生成交付草稿|Noch kein Ergebnisentwurf|Черновика результата пока нет|لا توجد مسودة مخرجات بعد
打开新草稿|Neuen Entwurf öffnen|Открыть новый черновик|فتح مسودة جديدة
编辑交付草稿|Ergebnisentwurf bearbeiten|Редактировать черновик результата|تحرير مسودة المخرجات
导出交付文件|Ergebnis als Datei exportieren|Экспортировать результат в файл|تصدير ملف المخرجات
运行交付检查|Ergebnis prüfen|Проверить результат|فحص المخرجات
交付检查已完成|Ergebnisprüfung abgeschlossen|Проверка результата завершена|اكتمل فحص المخرجات
上次交付检查|Letzte Ergebnisprüfung|Последняя проверка результата|آخر فحص للمخرجات
比较并写回材料|Vergleichen und ins Material zurückschreiben|Сравнить и записать в материал|المقارنة والكتابة في المادة الأصلية
还原原文|Original wiederherstellen|Восстановить исходный текст|استعادة النص الأصلي
已还原原文|Original wiederhergestellt|Исходный текст восстановлен|تمت استعادة النص الأصلي
工作区原文件|Originaldatei im Arbeitsbereich|Исходный файл в рабочей области|الملف الأصلي في مساحة العمل
工作区修订|Änderungen im Arbeitsbereich|Изменения в рабочей области|التعديلات في مساحة العمل
确认差异并继续|Unterschiede bestätigen und fortfahren|Подтвердить различия и продолжить|تأكيد الفروق والمتابعة
对照版本|Vergleichsversion|Версия для сравнения|إصدار المقارنة
原版本|Ursprüngliche Version|Исходная версия|الإصدار الأصلي
新版本|Neue Version|Новая версия|الإصدار الجديد
人工修订|Manuell überarbeitet|Правка вручную|مراجعة يدوية
保存新版本|Neue Version speichern|Сохранить новую версию|حفظ إصدار جديد
两个版本的正文相同。|Der Text beider Versionen ist identisch.|Текст обеих версий совпадает.|نص الإصدارين متطابق.
文件格式|Dateiformat|Формат файла|تنسيق الملف
文档|Dokument|Документ|مستند
表格|Tabelle|Таблица|جدول
演示稿|Präsentation|Презентация|عرض تقديمي
纯文本|Nur Text|Обычный текст|نص عادي
在文件夹中显示|Im Ordner anzeigen|Показать в папке|إظهار في المجلد
选择保存位置|Speicherort wählen|Выбрать место сохранения|اختيار مكان الحفظ
材料插件|Material-Plugins|Плагины для материалов|المكونات الإضافية للمواد
安装材料插件|Material-Plugin installieren|Установить плагин для материалов|تثبيت مكون إضافي للمواد
插件|Plugins|Плагины|المكونات الإضافية
新建材料插件|Neues Material-Plugin|Новый плагин для материалов|مكون إضافي جديد للمواد
新建插件|Neues Plugin|Новый плагин|مكون إضافي جديد
插件名称|Name des Plugins|Название плагина|اسم المكون الإضافي
创建插件|Plugin erstellen|Создать плагин|إنشاء المكون الإضافي
安装并启用|Installieren und aktivieren|Установить и включить|تثبيت وتفعيل
启用|Aktivieren|Включить|تفعيل
停用|Deaktivieren|Отключить|تعطيل
已启用|Aktiviert|Включено|مفعّل
已停用|Deaktiviert|Отключено|معطّل
已启用插件|Aktivierte Plugins|Включённые плагины|المكونات الإضافية المفعّلة
允许使用的插件|Erlaubte Plugins|Разрешённые плагины|المكونات الإضافية المسموح بها
运行|Ausführen|Запустить|تشغيل
可用能力|Verfügbare Funktionen|Доступные функции|القدرات المتاحة
调用次数上限|Höchstzahl der Aufrufe|Лимит вызовов|الحد الأقصى للاستدعاءات
累计模型调用上限|Höchstzahl der Modellaufrufe insgesamt|Общий лимит вызовов модели|الحد الأقصى لإجمالي استدعاءات النموذج
职责|Zuständigkeit|Обязанности|المسؤوليات
本地材料整理|Material lokal aufbereiten|Локальная обработка материалов|تنظيم المواد محليًا
本地整理|Lokal aufbereitet|Локальная обработка|تنظيم محلي
编辑|Bearbeiten|Изменить|تحرير
查看|Ansehen|Посмотреть|عرض
保存|Speichern|Сохранить|حفظ
保存名称|Namen speichern|Сохранить название|حفظ الاسم
删除|Löschen|Удалить|حذف
导出|Exportieren|Экспортировать|تصدير
导入|Importieren|Импортировать|استيراد
关闭|Schließen|Закрыть|إغلاق
重命名|Umbenennen|Переименовать|إعادة التسمية
名称|Name|Название|الاسم
正文|Text|Текст|النص
标签|Schlagwörter|Теги|الوسوم
身份|Rolle|Роль|الهوية
作品资料|Angaben zur Welt|Сведения о мире|معلومات العالم
作品名称|Titel der Welt|Название мира|عنوان العالم
作者|Autor|Автор|المؤلف
玩家身份|Rolle des Spielers|Роль игрока|هوية اللاعب
作品简介|Kurzbeschreibung|Краткое описание|نبذة عن العالم
角色|Figuren|Персонажи|الشخصيات
剧情|Handlung|Сюжет|الأحداث
素材|Medien|Медиафайлы|الوسائط
发布|Veröffentlichen|Публикация|النشر
我的草稿|Meine Entwürfe|Мои черновики|مسوداتي
‹  我的草稿|‹ Meine Entwürfe|‹ Мои черновики|‹ مسوداتي
＋ 新建作品~新建作品|Neue Welt|Новый мир|عالم جديد
创建空白草稿|Leeren Entwurf erstellen|Создать пустой черновик|إنشاء مسودة فارغة
从原创模板开始|Mit einer Originalvorlage beginnen|Начать с авторского шаблона|البدء من قالب أصلي
写下你的第一个开场|Den ersten Einstieg schreiben|Напишите своё первое вступление|اكتب افتتاحيتك الأولى
从一段文字开始，给读者一个选择。|Mit ein paar Zeilen beginnen und den Lesern eine Wahl geben.|Начните с нескольких строк и дайте читателю выбор.|ابدأ ببضعة أسطر وامنح القارئ خيارًا.
书架作品|Welten im Regal|Миры на полке|عوالم الرف
继续创作|Weiterschreiben|Продолжить работу|متابعة الكتابة
编辑副本|Kopie bearbeiten|Редактировать копию|تحرير نسخة
简易|Einfach|Простой|بسيط
高级|Erweitert|Расширенный|متقدم
编辑模式|Bearbeitungsmodus|Режим редактирования|وضع التحرير
互动作品草稿|Entwurf einer interaktiven Welt|Черновик интерактивного мира|مسودة عالم تفاعلي
草稿已保存|Entwurf gespeichert|Черновик сохранён|تم حفظ المسودة
正在保存…|Wird gespeichert …|Сохранение…|جارٍ الحفظ…
草稿保存失败|Der Entwurf konnte nicht gespeichert werden|Не удалось сохранить черновик|تعذر حفظ المسودة
选择封面|Titelbild wählen|Выбрать обложку|اختيار الغلاف
移除封面|Titelbild entfernen|Убрать обложку|إزالة الغلاف
角色名册|Figurenverzeichnis|Список персонажей|قائمة الشخصيات
＋ 添加角色~添加角色|Figur hinzufügen|Добавить персонажа|إضافة شخصية
角色姓名|Name der Figur|Имя персонажа|اسم الشخصية
角色身份|Rolle der Figur|Роль персонажа|هوية الشخصية
角色设定|Beschreibung der Figur|Описание персонажа|وصف الشخصية
相遇后的共同记忆|Gemeinsame Erinnerung nach der Begegnung|Общее воспоминание после встречи|الذكرى المشتركة بعد اللقاء
隐藏信息|Verborgene Informationen|Скрытые сведения|معلومات مخفية
已知信息|Bekannte Informationen|Известные сведения|معلومات معروفة
别名|Weitere Namen|Другие имена|أسماء أخرى
选择头像|Porträt wählen|Выбрать портрет|اختيار الصورة
移除头像|Porträt entfernen|Убрать портрет|إزالة الصورة
移除角色|Figur entfernen|Удалить персонажа|إزالة الشخصية
素材库|Mediathek|Медиатека|مكتبة الوسائط
素材名称|Name der Mediendatei|Название медиафайла|اسم ملف الوسائط
＋ 导入素材|Medien importieren|Импортировать медиафайлы|استيراد وسائط
还没有素材。每个文件最多 8 MiB。|Noch keine Medien. Jede Datei darf höchstens 8 MiB groß sein.|Медиафайлов пока нет. Размер одного файла — не более 8 МиБ.|لا وسائط بعد. الحد الأقصى لكل ملف 8 ميبيبايت.
导入的图片和音频会随世界书一起导出。|Importierte Bilder und Audiodateien werden mit dem Weltenbuch exportiert.|Импортированные изображения и аудио экспортируются вместе с книгой мира.|تُصدَّر الصور والمقاطع الصوتية المستوردة مع كتاب العالم.
开场节点|Einstiegsszene|Начальная сцена|مشهد الافتتاح
剧情节点|Szenen|Сцены|المشاهد
故事正文|Text der Geschichte|Текст истории|نص القصة
节点标题|Titel der Szene|Название сцены|عنوان المشهد
结局节点|Schlussszene|Финальная сцена|مشهد ختامي
开场|Einstieg|Вступление|الافتتاحية
结局|Ende|Финал|النهاية
在此相遇|Begegnungen in dieser Szene|Встречи в этой сцене|اللقاءات في هذا المشهد
节点素材|Medien der Szene|Медиафайлы сцены|وسائط المشهد
＋ 添加节点|Szene hinzufügen|Добавить сцену|إضافة مشهد
移除节点|Szene entfernen|Удалить сцену|إزالة المشهد
读者选项|Optionen für Leser|Варианты для читателя|خيارات القارئ
选项文字|Text der Option|Текст варианта|نص الخيار
前往节点|Führt zur Szene|Ведёт к сцене|يؤدي إلى المشهد
选择目标|Ziel wählen|Выберите сцену|اختيار الوجهة
＋ 添加选项|Option hinzufügen|Добавить вариант|إضافة خيار
移除选项|Option entfernen|Удалить вариант|إزالة الخيار
创建相连的下一节点|Anschlussszene erstellen|Создать следующую сцену|إنشاء المشهد التالي
设置条件与效果|Bedingungen und Folgen festlegen|Задать условия и последствия|تحديد الشروط والنتائج
编辑条件与效果|Bedingungen und Folgen bearbeiten|Изменить условия и последствия|تحرير الشروط والنتائج
条件与效果|Bedingungen und Folgen|Условия и последствия|الشروط والنتائج
前置条件|Voraussetzungen|Предварительные условия|الشروط المسبقة
选择后的变量|Variablen nach der Auswahl|Переменные после выбора|المتغيرات بعد الاختيار
应用设置|Einstellungen übernehmen|Применить настройки|تطبيق الإعدادات
从此处试玩|Ab hier testen|Сыграть отсюда|التجربة من هنا
试玩作品|Welt testen|Пробная игра|تجربة العالم
草稿试玩|Entwurf testen|Опробовать черновик|تجربة المسودة
试玩变量|Variablen im Testspiel|Переменные пробной игры|متغيرات التجربة
已抵达结局|Ende erreicht|Финал достигнут|تم بلوغ النهاية
重新试玩|Testspiel neu starten|Начать пробную игру заново|إعادة التجربة
结束试玩|Testspiel beenden|Завершить пробную игру|إنهاء التجربة
保存测试档|Testspielstand speichern|Сохранить пробную игру|حفظ التجربة
继续测试档|Testspielstand fortsetzen|Продолжить пробную игру|متابعة التجربة المحفوظة
应用测试变量|Testvariablen übernehmen|Применить тестовые переменные|تطبيق متغيرات الاختبار
测试变量|Testvariablen|Тестовые переменные|متغيرات الاختبار
返回上一步|Einen Schritt zurück|На шаг назад|خطوة إلى الوراء
保留恢复点|Wiederherstellungspunkt anlegen|Создать точку восстановления|إنشاء نقطة استعادة
恢复草稿|Entwurf wiederherstellen|Восстановить черновик|استعادة المسودة
撤销|Rückgängig|Отменить|تراجع
重做|Wiederholen|Вернуть|إعادة
另存草稿副本|Kopie des Entwurfs speichern|Сохранить копию черновика|حفظ نسخة من المسودة
辅助写作~创作辅助|Schreibhilfe|Помощь с текстом|المساعدة في الكتابة
写作要求|Vorgaben für den Text|Пожелания к тексту|متطلبات النص
生成建议|Vorschlag generieren|Предложить текст|توليد اقتراح
建议正文（可编辑）|Vorschlag (bearbeitbar)|Предложенный текст (можно изменить)|النص المقترح (قابل للتحرير)
追加到节点正文|An den Szenentext anhängen|Добавить к тексту сцены|إلحاق بنص المشهد
草稿尚未变更。|Der Entwurf ist unverändert.|Черновик не изменён.|لم تتغير المسودة.
正在生成建议…|Vorschlag wird generiert …|Текст создаётся…|جارٍ توليد الاقتراح…
版本与发布|Version und Veröffentlichung|Версия и публикация|الإصدار والنشر
当前版本号|Aktuelle Versionsnummer|Номер текущей версии|رقم الإصدار الحالي
更新说明|Versionshinweise|Что нового|ملاحظات الإصدار
检查作品|Welt prüfen|Проверить мир|فحص العالم
导出 .ltworld|.ltworld exportieren|Экспорт в .ltworld|تصدير \u200E.ltworld
发布至本地书架|Im lokalen Regal veröffentlichen|Опубликовать на локальной полке|النشر على الرف المحلي
确认发布|Jetzt veröffentlichen|Опубликовать|تأكيد النشر
已发布版本|Veröffentlichte Versionen|Опубликованные версии|الإصدارات المنشورة
导出此版|Diese Version exportieren|Экспортировать эту версию|تصدير هذا الإصدار
作品校验通过|Prüfung bestanden|Проверка пройдена|اجتاز العالم الفحص
需要修正|Zu korrigieren|Нужно исправить|يلزم التصحيح
前往修改|Zum Fehler springen|Перейти к ошибке|الانتقال إلى الخطأ
确认导入|Jetzt importieren|Импортировать|تأكيد الاستيراد
确认移除|Entfernen bestätigen|Подтвердить удаление|تأكيد الإزالة
移除|Entfernen|Удалить|إزالة
另存为独立作品|Als eigenständige Welt speichern|Сохранить как отдельный мир|حفظ كعالم مستقل
允许读者改编作品|Lesern erlauben, die Welt umzuarbeiten|Разрешить читателям переделывать мир|السماح للقراء بتعديل العالم
世界与规则|Welt und Regeln|Мир и правила|العالم والقواعد
开场与身份|Einstieg und Rolle|Вступление и роль|الافتتاحية والهوية
配置开场|Einstieg einrichten|Настроить вступление|إعداد الافتتاحية
添加身份字段|Rollenfeld hinzufügen|Добавить поле роли|إضافة حقل هوية
世界条目|Weltwissen|Энциклопедия мира|موسوعة العالم
添加条目|Eintrag hinzufügen|Добавить запись|إضافة مدخل
批量导入|Mehrere importieren|Массовый импорт|استيراد دفعة واحدة
状态面板|Statusanzeige|Панель состояния|لوحة الحالة
添加面板|Anzeige hinzufügen|Добавить панель|إضافة لوحة
叙事与阅读|Erzählen und Lesen|Повествование и чтение|السرد والقراءة
配置叙事|Erzählweise einrichten|Настроить повествование|إعداد السرد
制作工具|Werkzeuge|Инструменты|أدوات الإعداد
比较发行版本|Veröffentlichte Versionen vergleichen|Сравнить опубликованные версии|مقارنة الإصدارات المنشورة
转换旧作资料|Ältere Welt umwandeln|Преобразовать старый мир|تحويل بيانات عالم قديم
开场方式|Art des Einstiegs|Тип вступления|طريقة الافتتاح
开场配置|Einstellungen zum Einstieg|Настройки вступления|إعدادات الافتتاحية
玩家选择|Wahl durch den Spieler|По выбору игрока|يختارها اللاعب
叙事设置|Einstellungen zur Erzählung|Настройки повествования|إعدادات السرد
叙事方式|Erzählweise|Способ повествования|طريقة السرد
手写分支|Vorgegebene Zweige|Готовые ветки|فروع مكتوبة مسبقًا
手写与自由行动|Vorgegebene Zweige und freie Aktionen|Готовые ветки и свободные действия|فروع مكتوبة وتصرفات حرة
自由叙事|Freie Erzählung|Свободное повествование|سرد حر
节点叙事方式|Erzählweise der Szene|Способ повествования в сцене|طريقة سرد المشهد
继承作品设置|Wie für die Welt eingestellt|Как в настройках мира|كما في إعدادات العالم
正文主题|Lesedesign|Оформление текста|مظهر النص
默认主题|Standarddesign|Стандартное оформление|المظهر الافتراضي
纸本|Papier|Бумага|ورق
夜读|Nacht|Ночь|ليل
叙事视角|Erzählperspektive|От чьего лица|منظور السرد
文风|Schreibstil|Стиль письма|أسلوب الكتابة
回复结构|Aufbau der Antworten|Структура ответов|بنية الردود
记忆预算（轮）|Gedächtnisumfang (Runden)|Объём памяти (ходы)|سعة الذاكرة (بالجولات)
作品语言|Textsprache|Язык текста|لغة النص
游玩说明|Spielhinweise|Как играть|إرشادات اللعب
面板名称|Name der Anzeige|Название панели|اسم اللوحة
身份字段|Rollenfeld|Поле роли|حقل الهوية
字段名称|Name des Felds|Название поля|اسم الحقل
开局必填|Zu Beginn erforderlich|Обязательно в начале игры|مطلوب عند البدء
优先级|Priorität|Приоритет|الأولوية
可见范围|Sichtbarkeit|Видимость|نطاق الظهور
玩家与叙事者|Spieler und Erzähler|Игрок и рассказчик|اللاعب والراوي
仅叙事者|Nur Erzähler|Только рассказчик|الراوي فقط
仅作者|Nur Autor|Только автор|المؤلف فقط
关联条目|Verknüpfte Einträge|Связанные записи|المداخل المرتبطة
触发条件|Auslösebedingungen|Условия срабатывания|شروط التفعيل
版本差异|Versionsunterschiede|Различия версий|الفروق بين الإصدارات
比较版本|Versionen vergleichen|Сравнить версии|مقارنة الإصدارات
转换报告|Umwandlungsbericht|Отчёт о преобразовании|تقرير التحويل
加入草稿|Zum Entwurf hinzufügen|Добавить в черновик|إضافة إلى المسودة
无|Keine|Нет|لا يوجد
返回|Zurück|Назад|رجوع
简体中文|Chinesisch (vereinfacht)|Китайский (упрощённый)|الصينية المبسطة
英文|Englisch|Английский|الإنجليزية
语言|Sprache|Язык|اللغة
打开|Öffnen|Открыть|فتح
确认|Bestätigen|Подтвердить|تأكيد
正在加载|Wird geladen|Загрузка|جارٍ التحميل
保存设置|Einstellungen speichern|Сохранить настройки|حفظ الإعدادات
快速前往|Schnellzugriff|Быстрый переход|انتقال سريع
查找入口|Bereich suchen|Найти раздел|البحث عن وجهة
模型连接|Modellverbindungen|Подключения к моделям|اتصالات النماذج
界面语言|Sprache der Oberfläche|Язык интерфейса|لغة الواجهة
界面缩放|Größe der Oberfläche|Масштаб интерфейса|حجم الواجهة
阅读与外观|Lesen und Darstellung|Чтение и внешний вид|القراءة والمظهر
备份与资料|Sicherung und Daten|Резервные копии и данные|النسخ الاحتياطي والبيانات
近期记录|Letzte Aktivitäten|Недавнее|النشاط الأخير
减少界面动效|Animationen reduzieren|Меньше анимации|تقليل الحركة
添加模型连接|Modellverbindung hinzufügen|Добавить подключение к модели|إضافة اتصال بنموذج
生成语言|Ausgabesprache|Язык ответов модели|لغة ردود النموذج
导出个人备份|Persönliche Sicherung exportieren|Экспортировать личную копию|تصدير نسخة احتياطية شخصية
从备份恢复|Aus Sicherung wiederherstellen|Восстановить из копии|استعادة من نسخة احتياطية
打开目录|Ordner öffnen|Открыть папку|فتح المجلد
查看恢复点|Wiederherstellungspunkte ansehen|Посмотреть точки восстановления|عرض نقاط الاستعادة
世界叙事|Erzählung in Welten|Повествование в мирах|سرد العوالم
办公主模型|Hauptmodell im Arbeitsbereich|Основная модель рабочей области|النموذج الرئيسي لمساحة العمل
测试|Testen|Проверить|اختبار
使用第一个连接|Erste Verbindung verwenden|Использовать первое подключение|استخدام أول اتصال
模块默认模型|Standardmodelle|Модели по умолчанию|النماذج الافتراضية
个人备份|Persönliche Sicherung|Личная резервная копия|النسخة الاحتياطية الشخصية
保存连接|Verbindung speichern|Сохранить подключение|حفظ الاتصال
连接名称|Name der Verbindung|Название подключения|اسم الاتصال
模型名称|Name des Modells|Название модели|اسم النموذج
最近的模型调用|Letzte Modellaufrufe|Последние вызовы моделей|آخر استدعاءات النماذج
受邀人物与聊天|Eingeladene Figuren und Chats|Приглашённые персонажи и чаты|الشخصيات المدعوة والمحادثات
创作草稿|Entwürfe|Черновики|المسودات
办公任务、材料摘录与成果记录|Aufgaben, Materialauszüge und Ergebnisse|Задачи, выдержки из материалов и результаты|المهام ومقتطفات المواد والمخرجات
每天首次启动保存恢复点|Täglich beim ersten Start einen Wiederherstellungspunkt anlegen|Создавать точку восстановления при первом запуске за день|إنشاء نقطة استعادة عند أول تشغيل كل يوم
待运行|Startbereit|Готово к запуску|جاهز للتشغيل
已中断|Unterbrochen|Прервано|انقطع التنفيذ
已跳过|Übersprungen|Пропущено|تم التخطي
素材清单|Medienliste|Список медиафайлов|قائمة الوسائط
创作许可说明|Lizenzhinweise|Условия использования|شروط الترخيص
数值增减|Werte erhöhen oder senken|Изменение значений|زيادة القيم أو إنقاصها
填入交信规则模板|Beispielregel „Brief übergeben“ einsetzen|Вставить пример правила «Передать письмо»|إدراج مثال لقاعدة «تسليم الرسالة»
版本详情|Details zur Version|Сведения о версии|تفاصيل الإصدار
对应存档|Zugehörige Spielstände|Сохранения этой версии|ملفات الحفظ المرتبطة
创建副本|Kopie erstellen|Создать копию|إنشاء نسخة
候选类型|Art des Vorschlags|Вид помощи|نوع الاقتراح
开场候选|Vorschlag für den Einstieg|Вариант вступления|اقتراح للافتتاحية
人物语气|Tonfall der Figur|Речь персонажа|نبرة الشخصية
世界设定|Beschreibung der Welt|Описание мира|وصف العالم
校对建议|Korrekturvorschlag|Правка текста|اقتراح تدقيق لغوي
比较候选|Vorschläge vergleichen|Сравнить варианты|مقارنة الاقتراحات
对照原稿|Mit dem Original vergleichen|Сравнить с оригиналом|مقارنة بالأصل
替换选中原文|Ausgewählten Text ersetzen|Заменить выделенный текст|استبدال النص المحدد
放弃建议|Vorschlag verwerfen|Отклонить текст|تجاهل الاقتراح
追加到当前条目|An den aktuellen Eintrag anhängen|Добавить к текущей записи|إلحاق بالمدخل الحالي
搜索条目|Einträge durchsuchen|Поиск записей|البحث في المداخل
查找名称、别名或正文|Name, weitere Namen oder Text suchen|Название, другие имена или текст|ابحث بالاسم أو الأسماء الأخرى أو النص
测试自由行动|Freie Aktion testen|Проверить свободное действие|اختبار تصرف حر
推进手写回合|Selbst geschriebene Runde spielen|Сделать ход вручную|لعب الجولة المكتوبة
测试模型叙事|Erzählung des Modells testen|Проверить повествование модели|اختبار سرد النموذج`,
);
