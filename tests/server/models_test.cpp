// Models in toolbox files: processes that hand on what they make.
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

#include "platform/com/variantarray.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"
#include "tests/server/towntools.h"

namespace qiro::test {
namespace {

// The name given here is the one under which a model later looks the variable up. Without a value
// the text stays null, which suits variables that are filled by a process during a run.
ComPtr<IGPVariable> variableOf(const wchar_t* name, const wchar_t* value = nullptr) {
  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  variable->put_Name(name);
  variable->putref_DataType(dataTypeByName(L"GPDouble").get());
  variable->putref_Value(valueOf(L"GPDouble", value).get());
  return variable;
}

// Puts the variables themselves in as values, not the numbers in them, so two processes that are
// given the same variable are joined by it. The parameter names "number" and "larger" fit Raise,
// and also each model from modelOf, which is why a model can be a step of another model.
ComPtr<IMdProcess> growing(IGPTool* tool, const ComPtr<IGPVariable>& from, const ComPtr<IGPVariable>& to) {
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  EXPECT_OK(process->putref_Tool(tool));
  EXPECT_OK(process->PutValue(L"number", query<IGPValue>(from).get()));
  EXPECT_OK(process->PutValue(L"larger", query<IGPValue>(to).get()));
  return process;
}

struct Models : ::testing::Test {
  void SetUp() override { toolbox = toolboxWith(place, L"Garden", L"Raise"); }

  ComPtr<IGPTool> toolOf(const wchar_t* name) {
    ComPtr<IGPTool> tool;
    EXPECT_OK(toolbox->OpenTool(name, tool.out()));
    return tool;
  }
  // start -> between -> end, with the same tool twice.
  ComPtr<IGPTool> modelOf(const wchar_t* name, const wchar_t* first, const wchar_t* second) {
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> model;
    EXPECT_OK(toolbox->CreateTool(qiroGPToolKindModel, name, L"", L"", L"", nullptr, tool.out()));
    // These two names have to stay what growing fills in, or a model built here could no longer be
    // used as a step.
    const auto number = parameterOf(L"number", L"GPDouble", nullptr);
    const auto larger = parameterOf(L"larger", L"GPDouble", nullptr, qiroGPParameterTypeDerived,
                                    qiroGPParameterDirectionOutput);
    // The display names are the same words as the names of the first and last variables below,
    // Start and End.
    query<IGPParameterEdit>(number)->put_DisplayName(L"Start");
    query<IGPParameterEdit>(larger)->put_DisplayName(L"End");
    EXPECT_OK(
        query<IGPToolParameters>(tool)->putref_Parameters(arrayOf<IGPParameter>({number, larger}).get()));
    // The variable between goes into both processes, as "larger" of the first and as "number" of
    // the second. That shared object is the only link between the steps.
    const auto start = variableOf(L"Start"), between = variableOf(L"Between"), end = variableOf(L"End");
    EXPECT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    const auto edit = query<IToolModelEdit>(model);
    EXPECT_OK(edit->AddProcess(growing(toolOf(first).get(), start, between).get()));
    EXPECT_OK(edit->AddProcess(growing(toolOf(second).get(), between, end).get()));
    // The edited model is handed back to its tool before the tool is stored. The order matters,
    // because run opens the toolbox file anew and sees only what Store has written.
    EXPECT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    EXPECT_OK(tool->Store());
    return tool;
  }
  std::string run(const wchar_t* tool, const wchar_t* number) { return run(path, tool, number); }
  // Executes a tool by name in a fresh geoprocessor that has just been given the toolbox file. The
  // answer is one text for both outcomes: the return value after a success, the description of the
  // messages after a failure. Tests can therefore compare numbers and look for error words with
  // the same call.
  std::string run(const std::wstring& file, const wchar_t* tool, const wchar_t* number) {
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    Variant value;
    BString words;
    values->Add(Variant(number));
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(file.c_str()));
    const HRESULT hr = geoprocessor->Execute(tool, values.get(), nullptr, result.out());
    // Without a result there are no messages to read, so the reason has to come from the pending
    // error.
    if (!result) return pendingError();
    result->get_Messages(messages.out()), result->get_ReturnValue(value.out());
    query<IGPMessage>(messages)->get_Description(words.out());
    return narrow(FAILED(hr) ? words.view() : value.text().view());
  }

  TemporaryFolder folder;
  // Members are initialised in the order of their declaration, so folder must stay above these
  // two, which are made from it. On the way out the toolbox is released before the folder goes.
  const std::wstring place = folder.path().wstring(), path = folder.file(L"Garden.tbx");
  ComPtr<IGPToolbox> toolbox;
};

TEST_F(Models, HandOnWhatTheirProcessesMake) {
  // Raise adds one, so Twice makes 4 into 5 and then 6. FourTimes runs Twice two times, from 4 to
  // 6 to 8.
  modelOf(L"Twice", L"Raise", L"Raise");
  modelOf(L"FourTimes", L"Twice", L"Twice");
  toolbox.reset();  // what runs comes from the file
  EXPECT_EQ(run(L"Twice", L"4"), "6");
  EXPECT_EQ(run(L"FourTimes", L"4"), "8");
  EXPECT_EQ(run(L"FourTimes", L"4"), "8") << "a run changes nothing in the model";
}

TEST_F(Models, KeepSharedVariablesShared) {
  modelOf(L"Twice", L"Raise", L"Raise");
  const auto tool = toolOf(L"Twice");
  // Opening by a name in other case gives the very object that is already held, not a second one
  // for the same tool.
  EXPECT_TRUE(isSameObject(tool.get(), toolOf(L"twice").get()));
  ComPtr<IToolModel> model;
  ComPtr<IEnumMdProcess> processes;
  ComPtr<IMdProcess> first, second;
  ComPtr<IArray> parameters;
  ComPtr<IGPValue> made, taken;
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  ASSERT_OK(model->get_Processes(processes.out()));
  ASSERT_OK(processes->Next(first.out()));
  ASSERT_OK(processes->Next(second.out()));
  ASSERT_OK(first->GetValue(L"larger", made.out()));
  ASSERT_OK(second->GetValue(L"number", taken.out()));
  // GetValue hands back the variable that was put in. If it gave a bare number instead, the link
  // between the steps would be lost to whoever edits the model.
  EXPECT_TRUE(query<IGPVariable>(made));
  EXPECT_TRUE(isSameObject(made.get(), taken.get()));

  // A copy of a process has values of its own.
  const auto copy = cloneOf(first);
  // If the copy shared its values with the first process, this 7 would take the place of the
  // variable there, and the query below would come back empty.
  ASSERT_OK(copy->PutValue(L"number", valueOf(L"GPDouble", L"7").get()));
  ASSERT_OK(first->GetValue(L"number", taken.out()));
  EXPECT_TRUE(query<IGPVariable>(taken));
}

TEST_F(Models, FindVariablesByTheNamesThatTheyHaveNow) {
  ComPtr<IToolModel> model;
  ComPtr<IGPVariable> found;
  ComPtr<IGPVariableManager> names;
  ComPtr<IGPValue> value;
  ASSERT_OK(query<IGPModelTool>(modelOf(L"Twice", L"Raise", L"Raise"))->get_Model(model.out()));
  const auto rest = variableOf(L"Rest", L"1"), other = variableOf(L"Other", L"2");
  ASSERT_OK(query<IToolModelEdit>(model)->AddVariable(rest.get()));
  // The variable is renamed after the model has taken it in, so a model that remembered names from
  // the moment of adding would fail the lookups that follow.
  ASSERT_OK(rest->put_Name(L"Remainder"));
  ASSERT_OK(model->GetVariable(L"remainder", found.out()));
  EXPECT_TRUE(isSameObject(found.get(), rest.get()));
  // A name that nobody has is no error for GetVariable: it succeeds and gives no variable. The
  // variable manager tells the same with S_FALSE.
  ASSERT_OK(model->GetVariable(L"Rest", found.out()));
  EXPECT_FALSE(found);
  ASSERT_OK(model->get_VariableManager(names.out()));
  EXPECT_EQ(names->FindVariable(L"Remainder", value.out()), S_OK);
  EXPECT_EQ(names->FindVariable(L"Rest", value.out()), S_FALSE);
  // Names clash without regard to case, so REMAINDER is refused beside Remainder. Rest is free
  // again, since its first owner has been renamed, and the same variable is then accepted under
  // it.
  ASSERT_OK(other->put_Name(L"REMAINDER"));
  EXPECT_EQ(query<IToolModelEdit>(model)->AddVariable(other.get()), E_INVALIDARG);
  ASSERT_OK(other->put_Name(L"Rest"));
  EXPECT_OK(query<IToolModelEdit>(model)->AddVariable(other.get()));
  // Clears the thread's error information, which the refused variable may have set, so that it
  // does not reach a later test.
  SetErrorInfo(0, nullptr);
}

TEST_F(Models, ThatRunThemselvesEnd) {
  modelOf(L"Ring", L"Raise", L"Raise");
  modelOf(L"Round", L"Ring", L"Raise");
  const auto tool = toolOf(L"Ring");
  ComPtr<IToolModel> model;
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  // Closes the circle: Round already runs Ring, and from here on Ring runs Round. It can only be
  // done after both exist, because a process needs a tool to hold.
  ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(
      growing(toolOf(L"Round").get(), variableOf(L"Other", L"1"), variableOf(L"Rest")).get()));
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  // The run has to come back with an error text; a model that just followed its steps would never
  // return.
  EXPECT_NE(run(L"Round", L"1").find("'Round' runs itself"), std::string::npos);
}

TEST_F(Models, ListWhatTheyNeedWhenItIsGone) {
  modelOf(L"Twice", L"Raise", L"Raise");
  ASSERT_OK(toolbox->DeleteTool(toolOf(L"Raise").get()));
  EXPECT_EQ(run(L"Twice", L"4"), "6") << "the tool that it stood for is still installed";
  modelOf(L"FourTimes", L"Twice", L"Twice");
  // Unlike Raise, Twice exists only in this toolbox, so after the deletion nothing is left that
  // FourTimes could run.
  ASSERT_OK(toolbox->DeleteTool(toolOf(L"Twice").get()));
  EXPECT_NE(run(L"FourTimes", L"4").find("There is no tool 'Twice' here."), std::string::npos);
}

TEST_F(Models, CopiedIntoAnotherToolboxRunThere) {
  modelOf(L"Twice", L"Raise", L"Raise");
  modelOf(L"FourTimes", L"Twice", L"Twice");
  ComPtr<IGPToolbox> other;
  ComPtr<IGPTool> copy;
  ASSERT_TRUE(CreateDirectoryW(folder.file(L"far")));
  ASSERT_OK(toolboxesIn(folder.file(L"far"))->CreateToolbox(L"Yard", L"yard", other.out()));
  // Only FourTimes is copied. The Twice that it runs stays in Garden.tbx, one folder above
  // Yard.tbx.
  ASSERT_OK(query<IGPToolCopy>(toolOf(L"FourTimes"))->CopyTo(other.get(), copy.out()));
  // Both folders move together: the model finds the toolbox of its tools by the way from one to the other.
  const TemporaryFolder target;
  std::filesystem::copy(folder.path(), target.path() / "moved", std::filesystem::copy_options::recursive);
  // The moved folder was copied before this, so its own Garden.tbx is untouched and still has
  // Twice.
  ASSERT_OK(toolbox->DeleteTool(toolOf(L"FourTimes").get()));
  EXPECT_EQ(run(target.file(L"moved/far/Yard.tbx"), L"FourTimes", L"4"), "8");
}

// A task has a preset tool; its user picks one of the choices, by its name.
TEST_F(Models, TasksTakeChoicesByTheirNames) {
  ComPtr<IGPTool> tool;
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Pick", L"", L"", L"", nullptr, tool.out()));
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ASSERT_OK(process->putref_Tool(toolOf(L"Raise").get()));
  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  ASSERT_OK(choices->AddCode(valueOf(L"GPDouble", L"10").get(), L"ten"));
  ASSERT_OK(choices->AddCode(valueOf(L"GPDouble", L"20").get(), L"twenty"));
  // The user's parameter is a string that holds the name of a choice, although the tool behind it
  // takes a number.
  const auto shown = parameterOf(L"number", L"GPString", valueOf(L"GPString", L"ten"));
  const auto task = query<IGPTask>(tool);
  ASSERT_OK(task->putref_Process(process.get()));
  ASSERT_OK(task->PutParameter(L"number", 1, shown.get(), query<IGPDomain>(choices).get()));
  ASSERT_OK(task->PutParameter(L"layer", 0, parameterOf(L"layer", L"GPString", nullptr).get(), nullptr));
  ASSERT_OK(tool->Store());
  tool.reset();
  // The name "twenty" is exchanged for its code 20, and Raise makes 21 of it.
  EXPECT_EQ(run(L"Pick", L"twenty"), "21");
  ComPtr<IArray> parameters;
  ASSERT_OK(toolOf(L"Pick")->get_ParameterInfo(parameters.out()));
  EXPECT_EQ(countOf(parameters.get()), 2) << "what its user cannot change is not asked for";
}

TEST_F(Models, HaveNamesThatOpenToThem) {
  modelOf(L"Twice", L"Raise", L"Raise");
  const auto tool = toolOf(L"Twice");
  ComPtr<IName> name, toolboxName;
  ComPtr<IUnknown> opened;
  // Starts as true, so that the false expected below must have been written by the call.
  VARIANT_BOOL installed = VARIANT_TRUE;
  ASSERT_OK(query<IDataset>(tool)->get_FullName(name.out()));
  ASSERT_OK(name->Open(opened.out()));
  EXPECT_TRUE(isSameObject(tool, opened));
  ASSERT_OK(query<IGPToolName>(name)->get_ToolboxName(toolboxName.out()));
  ASSERT_OK(query<IGPInstalledToolbox>(toolboxName)->get_IsInstalled(&installed));
  EXPECT_FALSE(installed);
  ASSERT_OK(toolboxName->Open(opened.out()));
  EXPECT_TRUE(isSameObject(toolbox, opened));
}

TEST_F(Models, OfDamagedToolboxesDoNoHarm) {
  modelOf(L"Twice", L"Raise", L"Raise");
  std::string bytes;
  ASSERT_TRUE(readFile(path, bytes));
  // Bends one byte at a time, at 12, 53, 94 and so on, always from the whole file. The exclusive
  // or changes two bits, so the byte is sure to differ: 0x41 becomes 0xC0.
  for (std::size_t at = 12; at < bytes.size(); at += 41) {
    std::string changed = bytes;
    changed[at] = static_cast<char>(changed[at] ^ 0x81);
    ComPtr<IGPToolbox> bent;
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> model;
    ComPtr<IArray> parameters;
    writeQuickly(folder.file(L"Bent.tbx"), changed);
    // Being refused is as good an outcome as being opened. The loop has no expectations of its
    // own; it only has to get to its end.
    if (FAILED(toolboxesIn(place)->OpenToolbox(L"Bent.tbx", bent.out()))) continue;
    if (bent->OpenTool(L"Twice", tool.out()) != S_OK) continue;
    tool->get_ParameterInfo(parameters.out());
    if (const auto own = query<IGPModelTool>(tool)) own->get_Model(model.out());
    if (!model) continue;
    ComPtr<IEnumMdProcess> processes;
    model->get_Processes(processes.out());
    // Reads the parameters of each process too, so that damage deep in a model is reached and not
    // just its head.
    for (ComPtr<IMdProcess> process; processes->Next(process.out()) == S_OK;)
      process->get_Parameters(parameters.out());
  }
}

// Two who change a toolbox at the same moment both keep their change.
TEST_F(Models, AreAddedByManyProcessesAtOnce) {
  std::vector<pid_t> children;
  for (int child = 0; child < 4; ++child) {
    // The parent gets the child's number and goes on with the loop; the child gets 0 and falls
    // through to the work below.
    children.push_back(fork());
    if (children.back() != 0) continue;
    bool good = true;
    for (int i = 0; i < 6; ++i)
      good &= SUCCEEDED(toolbox->CreateTool(qiroGPToolKindModel, String::formatted(L"Model%d_%d", child, i),
                                            L"", L"", L"", nullptr, nullptr));
    // Leaves at once, without destructors or the rest of the test program. A child that returned
    // normally would go on forking and would take the shared folder down with its fixture.
    _exit(good ? 0 : 1);
  }
  for (const pid_t child : children) {
    // Begins as a failure, so a wait that does not fill it in cannot pass for a good end.
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  const std::string names = namesOf(toolbox.get());
  // Four children with six models each make 24 tools, and with Raise from SetUp there are 25
  // names. The spaces between 25 names are 24.
  EXPECT_EQ(std::ranges::count(names, ' '), 24);
}

}  // namespace
}  // namespace qiro::test
