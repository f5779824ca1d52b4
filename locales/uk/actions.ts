import type en from '../en/actions.ts';
import type { Translation } from '../messages.ts';

export default {
  AgentsPageLoadingAgents: 'Завантажуємо агентів…',
  DeliverySettingsConfirmOrChangeItInThe:
    '. Підтвердьте або змініть його в розмові для налаштування.',
  DeliverySettingsDescribeTheApprovedReleaseRouteSource:
    'Опишіть затверджений спосіб публікації, репозиторій, перевірки та процедуру відновлення. Не вказуйте паролі або токени.',
  SharedAgentsBackToAgents: 'До агентів',
  SharedAgentsDisconnect: 'Від’єднати',
  SharedAgentsReloadLatest: 'Завантажити останню версію',
  SkillLibraryPublishedByBrightfen: 'Опубліковано Brightfen ·',
  SkillLibrarySkills2: 'навичок',
  SkillLibraryAdditionalFilesJSONPathText: 'Додаткові файли (JSON: шлях → текст)',
  SkillPageAboutThisSkill: 'Про навичку',
  SkillPageSuggestedSchedule: '· Рекомендований розклад:',
  SkillPageQAASeparateAgentTurnVerifies:
    'Перевірка якості: окрема відповідь агента перевіряє критерії приймання за записаними доказами перед переглядом людиною.',
  SkillPageNextDue: 'Наступний запуск',
  SkillPageWaitsForAssignedDesktop: '· очікує призначений пристрій',
  SkillPageSharedUpdatesPreserveThisWebsiteS:
    '. Спільні оновлення зберігають додатковий контекст і параметри цього сайту.',
  SkillPageToDefault: 'до типового значення (',
  SkillPageParameterOverridesJSON: 'Змінені параметри (JSON)',
  SkillPageAssignedToYouOnThisDesktop:
    'Призначено вам на цьому пристрої. Якщо він вимкнений, запланована робота очікує. Пропущені регулярні перевірки об’єднуються в один запуск. Затвердження пропозицій залежить від автоматичного запуску на сайті.',
  TaskListWebsiteAutoRunSettings: 'Автоматичний запуск на сайті',
  TaskPageQueue: 'Додати до черги',
  TaskPageAddToBacklog: 'Відкласти',
  TaskPageCreatedBy: 'Автор',
  TaskPageChatAboutThisTask: 'Обговорити це завдання',
  TaskPageApplyTaskUpdate: 'Застосувати зміни завдання',
  TaskPageAcceptance: 'Критерії приймання:',
  WorkflowSetupChatOpenTrellaneOnYourComputerTo:
    'Відкрийте Trellane на комп’ютері, щоб налаштувати цей процес.',
  WorkflowSetupChatContinueOnTheAccountAndComputer:
    'Продовжте з облікового запису й комп’ютера, де почалося налаштування.',
  AgentsPageScheduled: 'Заплановано',
  DeliverySettingsDirectToProduction: 'Одразу на робочий сайт',
  DeliverySettingsStagingThenProduction: 'Спочатку тестовий, потім робочий сайт',
  DeliverySettingsLocalFirstThenProduction: 'Спочатку локально, потім робочий сайт',
  DeliverySettingsLocalFirstThenStagingAndProduction:
    'Спочатку локально, потім тестовий і робочий сайт',
  SharedAgentsNamedSetup: 'Налаштування агента {name}',
  SharedAgentsAssignmentSummary: '{assignee} · {cadence} · {timezone}',
  SharedAgentsEveryHours: {
    one: 'Кожну {hours} годину',
    few: 'Кожні {hours} години',
    many: 'Кожні {hours} годин',
    other: 'Кожні {hours} години',
  },
  SharedAgentsUnassigned: 'Виконавця й комп’ютер не призначено.',
  SharedAgentsRunAssignment: 'Виконавець',
  SharedAgentsKeepSavedSetup: 'Зберегти поточне призначення',
  SharedAgentsDesktopLastSeen: 'Комп’ютер {number} · Остання активність {seen}',
  SharedAgentsSavedDesktopUnavailable: 'Збережений комп’ютер недоступний',
  SharedAgentsChooseInterval: 'Вкажіть інтервал цілим числом від 1 до 8760 годин.',
  SharedAgentsSaving: 'Зберігаємо…',
  SkillLibraryAddSkillsFromExploreOrMy:
    'Додайте навички з огляду або власних навичок. Активна навичка доступна для додавання до сайтів; це не запускає її.',
  SkillLibraryPackageExceeds500KB: 'Розмір пакета перевищує 500 КБ.',
  SkillLibrarySaving: 'Зберігаємо…',
  SkillPageActive: 'Активна',
  TaskListPreparingSource: 'Готуємо код',
  TaskListAskTheAssistantForTheFinished:
    'Попросіть асистента підготувати готовий пакет навички JSON і збережіть його тут.',
  TaskPageComplete: 'Завершити',
  TaskPageStaging: 'Тестове середовище',
  TaskPageCannotCompleteSeeTheExplanationIn:
    'Не вдалося завершити — дивіться пояснення в цій розмові',
  TaskPageLiveTaskConversation: 'Поточна розмова завдання',
  WorkflowSetupChatRecommending:
    'Ваш ШІ підбирає процес для цього сайту. Ви зможете вибрати процес, коли він закінчить.',
  stagingSetupDescription:
    'Розмова з налаштування допоможе знайти або підготувати ваш тестовий сайт.',
  toggleSkillForProject: '{action} {skill} для цього проєкту',
  SharedAgentsRunOnce: 'Запустити один раз',
  SharedAgentsRunQueued: 'У черзі для призначеного комп’ютера.',
  SharedAgentsNextRun: 'Наступний запуск: {date}',
  SharedAgentsDesktopSeen:
    'Остання активність призначеного комп’ютера: {date}. Запуски очікують на цей комп’ютер.',
  SharedAgentsLatestRun: 'Останній запуск: {status}',
  branchesRepository: 'Репозиторій: {repository}',
  branchesStagingSummary: 'Тестовий сайт: {branch}',
  branchesProductionSummary: 'Робочий сайт: {branch}',
  branchesDescription:
    'Обидві гілки — в одному репозиторії цього сайту. Збереження оновлює інструкції сайту. Воно не створює, не перейменовує і не публікує гілку.',
  branchesSaving: 'Збереження…',
  ScheduledAgents2: 'Назад до агентів',
  ScheduledAgents4: 'Послідовність навичок',
  ScheduledAgents5: 'Завантаження агентів…',
  ScheduledAgents7: 'За розкладом',
  ScheduledAgents12: 'Запустити раз',
  ScheduledAgents17: 'Перемістити вище',
  ScheduledAgents18: 'Видалити',
  ScheduledAgents21: 'Модель в обліковому записі виконавця',
  ScheduledAgents22: 'Додати резервного виконавця',
  ScheduledAgents28: 'Повторювати',
  ScheduledAgents31: 'Збереження…',
  ScheduledAgents33: 'Відключити',
  ScheduledAgents34: 'Зберегти чернетку',
  ScheduledAgents38:
    'Спочатку працює основний виконавець. Якщо його комп’ютер офлайн або обліковий запис ШІ недоступний, працює наступний доступний резервний виконавець зі своїм обліковим записом. Комп’ютер має бути увімкнений, а Trellane відкритий. Якщо всі недоступні, робота чекає.',
  ScheduledAgents42:
    'Щоденні та щотижневі запуски відраховують інтервал від увімкнення; щомісячні — календарний місяць. Пропущені запуски об’єднуються в один. Збереження змін виконавців або розкладу призупиняє його до повторного увімкнення.',
  ScheduledAgents46: 'Власний інтервал',
  ScheduledAgents52:
    'Перевіряти індексацію, метадані, карту сайту, посилання та розмітку; пропонувати обґрунтовані виправлення.',
  ScheduledAgents54:
    'Перевіряти захисні налаштування й підозрілі зміни, створювати дії для виправлень і перевіряти результат.',
  ScheduledAgents65: 'Стиль та редакційні вказівки',
  ScheduledAgents70: 'Перевіряти резервні копії та можливість відновлення',
  ScheduledAgentsFallback: 'Резервний виконавець {number}',
  ScheduledAgentsSkillCount: 'Навичок: {count}',
  ScheduledAgentsFallbackCount: 'Резервних виконавців: {count}',
  projectSchedules1: 'Розклад',
  projectSchedules4: 'Завантаження розкладу…',
  projectSchedules5:
    'Розкладів ще немає. Виберіть навичку або збережене завдання для запуску пізніше.',
  projectSchedules12: 'Потрібна увага',
  projectSchedules14: 'Заплановано',
  projectSchedules18: 'Відновити',
  projectSchedules20: 'Видалити',
  projectSchedules23: 'Повторення',
  projectSchedules32: 'Збереження…',
  projectSchedules41:
    'Залиште перший запуск порожнім, щоб почати через один інтервал. Щодня та щотижня означають 24 або 168 годин; щомісяця — наступний календарний місяць.',
  projectSchedules49:
    'Trellane перевіряє джерела у фоновому режимі, поки користувач, який їх підключив, увійшов у застосунок. Збережені зміни публікуються на GitHub; зміни з GitHub стають новою версією навички. Конфлікти зберігають обидві версії для об’єднання. Заплановані запуски використовують останню синхронізовану версію.',
  projectSchedules65: 'Для запуску Trellane має бути відкрито.',
  projectSchedules67: 'доступних навичок',
  projectSchedules68: 'збережених завдань',
  projectSchedules69: 'у цьому проєкті.',
  projectSchedules70: 'Немає',
  projectSchedules71: 'Кожні',
  projectSchedules72: 'годин',
  AgentsChooseWebsite: 'Вибрати сайт',
} satisfies Translation<typeof en>;
