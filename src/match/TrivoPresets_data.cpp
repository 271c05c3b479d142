// The presets that every selector begins with. Each block has settings that all of its records
// share, the names of others, and a line for each record: its key, its values ("-" for one that the
// record does not have), and what only few records have.
#include <iterator>

#include "match/TrivoPresets.h"

const BVPresetTable kTrivoPresets[] = {
    {"TrivoLinkMethods", "",
     R"(Name;DstType;TrivoLinkPresetCMYK;TrivoLinkPresetRGB;TrivoLinkPresetGRAY;TrivoLinkPresetMC)",
     R"(
TraditionalPrintCMYK;TraditionalPrint;CMYK;CMYK-to-CMYK-TraditionalPrint;RGB-to-CMYK-TraditionalPrint;Gray-to-CMYK-keepGray;Multicolor-to-CMYK-TraditionalPrint
TraditionalPrintAutoExceptionsCMYK;TraditionalPrintAutoExceptions;CMYK;CMYK-to-CMYK-TraditionalPrint-AutoExceptions;RGB-to-CMYK-TraditionalPrint-AutoExceptions;Gray-to-CMYK-keepGray;Multicolor-to-CMYK-TraditionalPrint-AutoExceptions
LFPCMYK;LargeFormatPrint;CMYK;CMYK-to-CMYK-LargeFormatPrint;RGB-to-CMYK-LargeFormatPrint;Gray-to-CMYK-keepGray;Multicolor-to-CMYK-LargeFormatPrinting
DigitalPrintCMYK;DigitalPrint;CMYK;CMYK-to-CMYK-DigitalPrint;RGB-to-CMYK-DigitalPrint;Gray-to-CMYK-keepGray;Multicolor-to-CMYK-DigitalPrinting
TraditionalPrintRGB;TraditionalPrint;RGB;CMYK-to-RGB-Traditional;RGB-to-RGB-Traditional;Gray-to-RGB-Traditional;Multicolor-to-RGB-Traditional
TraditionalPrintAutoExceptionsRGB;TraditionalPrintAutoExceptions;RGB;CMYK-to-RGB-AutoExceptions;RGB-to-RGB-AutoExceptions;Gray-to-RGB-AutoExceptions;Multicolor-to-RGB-Traditional
LFPRGB;LargeFormatPrint;RGB;CMYK-to-RGB-AutoExceptions;RGB-to-RGB-AutoExceptions;Gray-to-RGB-AutoExceptions;Multicolor-to-RGB-Traditional
DigitalPrintRGB;DigitalPrint;RGB;CMYK-to-RGB-AutoExceptions;RGB-to-RGB-AutoExceptions;Gray-to-RGB-AutoExceptions;Multicolor-to-RGB-Traditional
TraditionalPrintGRAY;TraditionalPrint;GRAY;CMYK-to-Gray;RGB-to-Gray;Gray-to-Gray;Multicolor-to-Gray
TraditionalPrintAutoExceptionsGRAY;TraditionalPrintAutoExceptions;GRAY;CMYK-to-Gray;RGB-to-Gray;Gray-to-Gray;Multicolor-to-Gray
LFPGRAY;LargeFormatPrint;GRAY;CMYK-to-Gray;RGB-to-Gray;Gray-to-Gray;Multicolor-to-Gray
DigitalPrintGRAY;DigitalPrint;GRAY;CMYK-to-Gray;RGB-to-Gray;Gray-to-Gray;Multicolor-to-Gray
TraditionalPrint_xCLR;TraditionalPrint;xCLR;CMYK-to-Multicolor-TraditionalPrint-AutoExceptions;RGB-to-Multicolor-AutoExceptions;Gray-to-Multicolor-keepGray;Multicolor-to-Multicolor-TraditionalPrint
TraditionalPrintAutoExceptions_xCLR;TraditionalPrintAutoExceptions;xCLR;CMYK-to-Multicolor-TraditionalPrint-AutoExceptions;RGB-to-Multicolor-AutoExceptions;Gray-to-Multicolor-keepGray;Multicolor-to-Multicolor-TraditionalPrint-AutoExceptions
LFP_xCLR;LargeFormatPrint;xCLR;CMYK-to-Multicolor-LargeFormatPrint;RGB-to-Multicolor-AutoExceptions;Gray-to-Multicolor-keepGray;Multicolor-to-Multicolor-LargeFormatPrinting
DigitalPrint_xCLR;DigitalPrint;xCLR;CMYK-to-Multicolor-DigitalPrint;RGB-to-Multicolor-AutoExceptions;Gray-to-Multicolor-keepGray;Multicolor-to-Multicolor-DigitalPrinting
)"},
    {"ProfilingPresets",
     "ReadOnly=1;ChromaCompression=0;DLAddBlack=0.000000;DLAddCMY=0.000000;DLOptimizeInkRange=0."
     "200000",
     R"(Name;SrcType;DstType;Rendering;Rendering2;RenderingMergeFactor;DLType;DLExceptions;DLExceptionRange;DLBypassBlack;InkMax;InkTotal;DLReplaceCMY;BlackGeneration;BlackStart;BlackWidth;CompensateTAC;MultiColorMode)",
     R"(
CMYK-to-CMYK-DigitalPrint;CMYK-to-CMYK-DigitalPrint;CMYK;CMYK;14;16;0;6;928514309;25.000000;100.000000; 90  94  92 100 Profile;376.000000;0.000000;-1.000000;0;100;0;0;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-CMYK-LargeFormatPrint;CMYK-to-CMYK-LargeFormatPrint;CMYK;CMYK;10;16;0;6;928514309;25.000000;100.000000; 90  94  93 100 Auto;377.000000;0.000000;-1.000000;30;100;0;0;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-CMYK-TraditionalPrint;CMYK-to-CMYK-TraditionalPrint;CMYK;CMYK;14;16;75;1;201872181;15.000000;90.000000; 90  94  92 100 Profile;376.000000;0.000000;GCRMaxSmooth;10;1;1;0;PerceptualCompression=0;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-CMYK-TraditionalPrint-AutoExceptions;CMYK-to-CMYK-TraditionalPrint-AutoExceptions;CMYK;CMYK;14;16;75;1;1073238067;15.000000;90.000000; 97  70  45  87 Profile;299.000000;0.000000;GCRMaxSmooth;10;1;1;0;PerceptualCompression=0;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-Gray;CMYK-to-Gray;CMYK;GRAY;14;3;0;0;524293;0.000000;100.000000;100 100 100 100 100 Profile;100.000000;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-Multicolor-DigitalPrint;CMYK-to-Multicolor-DigitalPrint;CMYK;xCLR;14;3;0;6;878198800;20.000000;100.000000;100  74  74 100   0   0   0 Profile;347.872129;1.000000;-1.000000;0;100;1;1;PerceptualCompression=0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-Multicolor-LargeFormatPrint;CMYK-to-Multicolor-LargeFormatPrint;CMYK;xCLR;14;3;0;6;878198800;20.000000;100.000000;100  70  74 100   0   0   0 Auto;344.000000;1.000000;-1.000000;30;100;1;1;PerceptualCompression=0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-Multicolor-TraditionalPrint-AutoExceptions;CMYK-to-Multicolor-TraditionalPrint-AutoExceptions;CMYK;xCLR;14;3;0;1;911753493;20.000000;90.000000; 93  89  88 100   0   0   0 Profile;370.998703;1.000000;GCRSmooth;0;100;1;1;PerceptualCompression=0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-RGB-AutoExceptions;CMYK-to-RGB-AutoExceptions;CMYK;RGB;14;3;0;0;810024960;20.000000;100.000000;  0   0   0   0 Profile;300.000000;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;_PresetInfo=CMYK-to-RGB-AutoExceptions.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
CMYK-to-RGB-Traditional;CMYK-to-RGB-Traditional;CMYK;RGB;14;3;0;0;0;20.000000;100.000000;  0   0   0   0 Profile;300.000000;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;_PresetInfo=CMYK-to-RGB-Traditional.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Gray-to-CMYK-keepGray;Gray-to-CMYK-keepGray;GRAY;CMYK;14;3;0;0;524293;0.000000;100.000000; 91  79  62  98 Profile;329.803922;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
Gray-to-Gray;Gray-to-Gray;GRAY;GRAY;14;3;0;0;524293;0.000000;100.000000;100   0   0   0 Profile;100.000000;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;Shared=1;TrivoCMMType=4;IsEdited=0
Gray-to-Multicolor-keepGray;Gray-to-Multicolor-keepGray;GRAY;xCLR;14;3;0;0;524293;0.000000;100.000000; 93  89  88 100   0   0   0 Profile;370.998703;1.000000;GCRSmooth;0;100;0;0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
Gray-to-RGB-AutoExceptions;Gray-to-RGB-AutoExceptions;GRAY;RGB;14;3;0;0;805830661;20.000000;100.000000;  0   0   0   0 Profile;300.000000;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;_PresetInfo=Gray-to-RGB-AutoExceptions.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Gray-to-RGB-Traditional;Gray-to-RGB-Traditional;GRAY;RGB;14;3;0;0;524288;20.000000;100.000000;  0   0   0   0 Profile;300.000000;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;_PresetInfo=Gray-to-RGB-Traditional.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-CMYK-DigitalPrinting;Multicolor-to-CMYK-DigitalPrinting;xCLR;CMYK;14;3;0;6;855130144;0.000000;100.000000; 83  79  73  95 Profile;329.912261;1.000000;-1.000000;0;100;1;0;FirstPrintingDot=0;_PresetInfo=Multicolor-to-CMYK-DigitalPrinting.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-CMYK-LargeFormatPrinting;Multicolor-to-CMYK-LargeFormatPrinting;xCLR;CMYK;14;3;0;6;855130144;0.000000;100.000000; 83  79  73  95 Profile;329.912261;1.000000;-1.000000;30;100;1;0;FirstPrintingDot=0;_PresetInfo=Multicolor-to-CMYK-LargeFormatPrinting.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-CMYK-TraditionalPrint;Multicolor-to-CMYK-TraditionalPrint;xCLR;CMYK;14;3;0;1;545573;0.000000;-1.000000; 83  79  73  95 Profile;329.912261;1.000000;GCRSmooth;0;100;1;0;FirstPrintingDot=0;_PresetInfo=Multicolor-to-CMYK-TraditionalPrint.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-CMYK-TraditionalPrint-AutoExceptions;Multicolor-to-CMYK-TraditionalPrint-AutoExceptions;xCLR;CMYK;14;3;0;1;855130144;0.000000;-1.000000; 83  79  73  95 Profile;329.912261;1.000000;GCRSmooth;0;100;1;0;FirstPrintingDot=0;_PresetInfo=Multicolor-to-CMYK-TraditionalPrint-AutoExceptions.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-Gray;Multicolor-to-Gray;xCLR;GRAY;14;3;0;0;524293;0.000000;100.000000;100   0   0   0 Profile;100.000000;1.000000;GCRSmooth;0;100;0;0;FirstPrintingDot=0;_PresetInfo=Multicolor-to-Gray.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-Multicolor-DigitalPrinting;Multicolor-to-Multicolor-DigitalPrinting;xCLR;xCLR;14;3;0;6;880295985;0.000000;100.000000;100  74  74 100   0   0   0 Profile;347.872129;1.000000;-1.000000;0;100;1;1;FirstPrintingDot=0;_PresetInfo=Multicolor-to-Multicolor-DigitalPrinting.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-Multicolor-LargeFormatPrinting;Multicolor-to-Multicolor-LargeFormatPrinting;xCLR;xCLR;14;3;0;6;880295985;0.000000;100.000000;100  74  74 100   0   0   0 Profile;347.872129;1.000000;-1.000000;30;100;1;1;FirstPrintingDot=0;_PresetInfo=Multicolor-to-Multicolor-LargeFormatPrinting.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-Multicolor-TraditionalPrint;Multicolor-to-Multicolor-TraditionalPrint;xCLR;xCLR;14;3;0;1;67654455;0.000000;-1.000000;100  74  74 100   0   0   0 Profile;347.872129;1.000000;GCRSmooth;0;100;1;1;FirstPrintingDot=0;_PresetInfo=Multicolor-to-Multicolor-TraditionalPrint.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-Multicolor-TraditionalPrint-AutoExceptions;Multicolor-to-Multicolor-TraditionalPrint-AutoExceptions;xCLR;xCLR;14;3;0;1;905461811;0.000000;-1.000000;100  74  74 100   0   0   0 Profile;347.872129;1.000000;GCRSmooth;0;100;1;1;FirstPrintingDot=0;_PresetInfo=Multicolor-to-Multicolor-TraditionalPrint-AutoExceptions.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
Multicolor-to-RGB-Traditional;Multicolor-to-RGB-Traditional;xCLR;RGB;14;3;0;0;0;0.000000;100.000000;  0   0   0   0 Profile;300.000000;1.000000;GCRSmooth;0;100;0;0;FirstPrintingDot=0;_PresetInfo=Multicolor-to-RGB-Traditional.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
RGB-to-CMYK-DigitalPrint;RGB-to-CMYK-DigitalPrint;RGB;CMYK;14;16;0;6;864555008;30.000000;100.000000; 90  94  92 100 Profile;376.000000;0.000000;-1.000000;0;100;0;0;PerceptualCompression=0;Shared=1;TrivoCMMType=4;IsEdited=0
RGB-to-CMYK-LargeFormatPrint;RGB-to-CMYK-LargeFormatPrint;RGB;CMYK;14;16;0;6;864555008;30.000000;100.000000; 90  94  93 100 Auto;377.000000;0.000000;-1.250000;30;100;0;0;PerceptualCompression=0;Shared=1;TrivoCMMType=4;IsEdited=0
RGB-to-CMYK-TraditionalPrint;RGB-to-CMYK-TraditionalPrint;RGB;CMYK;14;16;0;6;138940416;30.000000;100.000000; 91  79  62  98 Profile;329.803922;0.000000;-1.700000;5;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
RGB-to-CMYK-TraditionalPrint-AutoExceptions;RGB-to-CMYK-TraditionalPrint-AutoExceptions;RGB;CMYK;14;16;0;6;870846464;30.000000;100.000000; 91  79  62  98 Profile;329.803922;0.000000;-1.700000;5;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
RGB-to-Gray;RGB-to-Gray;RGB;GRAY;14;3;0;0;805830661;15.000000;100.000000;100   0   0   0 Profile;100.000000;0.000000;GCRMaxSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;Shared=1;TrivoCMMType=4;IsEdited=0
RGB-to-Multicolor-AutoExceptions;RGB-to-Multicolor-AutoExceptions;RGB;xCLR;14;16;0;6;868749312;20.000000;100.000000; 98  94  79 100   0   0   0 Profile;371.000229;1.000000;-1.700000;5;100;0;1;PerceptualCompression=0;FirstPrintingDot=0;IsDirty=1;Shared=1;TrivoCMMType=4;IsEdited=0
RGB-to-RGB-AutoExceptions;RGB-to-RGB-AutoExceptions;RGB;RGB;14;16;0;0;935858181;20.000000;100.000000;  0   0   0   0 Profile;300.000000;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;_PresetInfo=RGB-to-RGB-AutoExceptions.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
RGB-to-RGB-Traditional;RGB-to-RGB-Traditional;RGB;RGB;14;16;0;0;0;20.000000;100.000000;  0   0   0   0 Profile;300.000000;0.000000;GCRSmooth;0;100;0;0;PerceptualCompression=0;FirstPrintingDot=0;_PresetInfo=RGB-to-RGB-Traditional.dlcfg, 28.07.2014;Shared=1;TrivoCMMType=4;IsEdited=0
TACReduction;TACReduction;CMYK;CMYK;1;16;0;1;201872247;15.000000;93.000000; 85  69  46 100 BalanceCMY;300.000000;0.000000;GCRMaxSmooth;10;1;1;-;PerceptualCompression=0;Info=TAC300 Reduction - Same Source and Target Profile
)"},
    {"InkSavePresets",
     "TrivoCMMType=4;ReadOnly=1;InkSaveOptions=0;CustomExceptionState=0;BlackStart=0;SrcType=CMYK;"
     "DstType=CMYK;IsEdited=0;Shared=1",
     R"(Name;InkSaveMode;InkMax;InkTotal;DLReplaceCMY;BlackWidth)",
     R"(
SaveNeutral;SaveNeutral;1;100 100 100 100 Profile;240 Profile;70.000000;0
SaveStrong;SaveStrong;1;100 100 100 100;240 AutoProfile;85.000000;70
SaveMaximum;SaveMaximum;2;100 100 100 100;240 AutoProfile;100.000000;100
)"},
    {"TrivoCMMTDefaultPresets", "",
     R"(Name;TrivoCMMType;SrcType;DstType;Rendering;DLType;DLExceptions;Shared;ReadOnly;InkMax;InkTotal;BlackTAC;DLReplaceCMY;DLBypassBlack;DLExceptionRange;DLOptimizeInkRange;BlackGeneration;BlackStart;BlackWidth;CompensateTAC)",
     R"(
CMYK_CMYK_Type1;TL_P6_CMYK2CMYK;1;CMYK;CMYK;*;1;201872309;0;0; 91  64  45  96 Profile;300.000000;296.000000;0.000000;-1.000000;15.000000;0.200000;-2;15;0;1;PrintingMethod=*;MultiColorMode=1;FirstPrintingDot=0;FirstPrintingDotMode=0;RenderingMergeFactor=0;ColorCorrection=0;ColorCorrectionMode=1;DLAddBlack=0.000000;DLAddCMY=0.000000;CorrectionProfile=;IsEdited=0
RGB_CMYK_Type*_NonStandardRI;TL_P6_RGB2CMYK_gcr20;*;RGB;CMYK;4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20;6;870846464;0;0; 58  47  57  98 Profile;260.000000;260.000000;0.000000;100.000000;30.000000;0.200000;-1.800000;10;100;0;PrintingMethod=*;MultiColorMode=1;FirstPrintingDot=0;FirstPrintingDotMode=0;RenderingMergeFactor=0;ColorCorrection=0;ColorCorrectionMode=1;DLAddBlack=0.000000;DLAddCMY=0.000000;CorrectionProfile=;IsEdited=0
RGB_CMYK_Type*_StandardRI;TL_P6_RGB2CMYK_gcr20_DLType0;*;RGB;CMYK;0,1,2,3;0;870846464;0;0; 58  47  57  98 Profile;260.000000;260.000000;0.000000;100.000000;30.000000;0.200000;-1.800000;10;100;0;PrintingMethod=*;MultiColorMode=1;FirstPrintingDot=0;FirstPrintingDotMode=0;RenderingMergeFactor=0;ColorCorrection=0;ColorCorrectionMode=1;DLAddBlack=0.000000;DLAddCMY=0.000000;CorrectionProfile=;IsEdited=0;Comment=As the other one, but for the intents of ICC profiles
Gray_Gray_Type1;Gray_Gray_Type1;*;GRAY;GRAY;*;0;13;-;1;100 100 100 100 ;400.000000;-;0.000000;100.000000;0.000000;-;GCRSmooth;0;100;0;PrintingMethod=*;DLAddBlack=0.000000;DLAddCMY=0.000000;IsEdited=0;DLQuality=0;ProfileSize=2;ProfileType=DeviceLink;PerceptualCompression=0
Gray_CMYK_Type1;Gray_CMYK_Type1;*;GRAY;CMYK;*;0;4;-;-;100 100 100 100 Profile;400;-;0.000000;100.000000;0.000000;0.200000;GCRSmooth;0;100;0;PrintingMethod=*;DLAddBlack=0.000000;DLAddCMY=0.000000;DLQuality=0;ProfileSize=1;ProfileType=DeviceLink;ProfileFormat=0;SaveProfiles=0;ChromaCompression=0;DLOptimizeExceptions=524289;PerceptualCompression2=0;OOGMethod=-1;PerceptualCompressionMergeFactor=0;GridA2B0=0;GridA2B1=0;GridA2B2=0;GridB2A0=0;GridB2A1=0;GridB2A2=0;GridGamut=0;DLOptimizeInkRangeClipping=1;Flags=0;Attributes0=0;Attributes1=0;DLApplyInkSave=0;SaveProfilerInfo=1
Gray_RGB_Type1;Gray_RGB_Type1;*;GRAY;RGB;*;0;5;-;1;0 0 0 ;400.000000;-;0.000000;100.000000;20.000000;-;GCRSmooth;0;100;0;PrintingMethod=*;DLAddBlack=0.000000;DLAddCMY=0.000000;IsEdited=0;DLQuality=0;ProfileSize=2;ProfileType=DeviceLink;PerceptualCompression=0
CMYK_Gray;CMYK_Gray-2-Grau;*;CMYK;GRAY;*;0;1;-;1;100 100 100 100 ;400.000000;-;0.000000;100.000000;0.000000;-;GCRSmooth;0;100;0;PrintingMethod=*;DLAddBlack=0.000000;DLAddCMY=0.000000;IsEdited=0;DLQuality=2;ProfileSize=2;ProfileType=DeviceLink;PerceptualCompression=0
CMYK_xCLR;TL_P6_CMYK2MC;*;CMYK;5CLR,6CLR,7CLR,8CLR,9CLR,10CLR;*;6;880279989;0;0; 80  76  74 100   0   0   0 Profile;330.000000;330.000000;1.000000;-1.000000;20.000000;0.200000;-1.800000;10;100;1;PrintingMethod=*;MultiColorMode=1;FirstPrintingDot=0;FirstPrintingDotMode=0;RenderingMergeFactor=0;ColorCorrection=0;ColorCorrectionMode=1;DLAddBlack=0.000000;DLAddCMY=0.000000;CorrectionProfile=;IsEdited=0
TL_P6_CMYK2RGB;TL_P6_CMYK2RGB;*;CMYK;RGB;*;0;0;0;0;100 100 100   0 Profile;300.000000;300.000000;1.000000;100.000000;0.000000;0.200000;GCR;0;100;0;PrintingMethod=*;MultiColorMode=1;FirstPrintingDot=0;FirstPrintingDotMode=0;RenderingMergeFactor=0;ColorCorrection=0;ColorCorrectionMode=1;DLAddBlack=0.000000;DLAddCMY=0.000000;CorrectionProfile=;IsEdited=0
TL_P6_RGB2MC_gcr20;TL_P6_RGB2MC_gcr20;*;RGB;5CLR,6CLR,7CLR,8CLR,9CLR,10CLR;*;6;870846464;0;0; 80  76  74 100   0   0   0 Profile;330.000000;330.000000;1.000000;100.000000;0.000000;0.200000;-1.800000;10;100;0;PrintingMethod=*;MultiColorMode=1;FirstPrintingDot=0;FirstPrintingDotMode=0;RenderingMergeFactor=0;ColorCorrection=0;ColorCorrectionMode=1;DLAddBlack=0.000000;DLAddCMY=0.000000;CorrectionProfile=;IsEdited=0
TL_P6_RGB2RGB;TL_P6_RGB2RGB;*;RGB;RGB;10;0;0;0;-;100 100 100   0 Profile;300.000000;300.000000;1.000000;100.000000;0.000000;0.200000;GCR;0;100;0;PrintingMethod=*;MultiColorMode=1;FirstPrintingDot=0;FirstPrintingDotMode=0;RenderingMergeFactor=0;ColorCorrection=0;ColorCorrectionMode=1;DLAddBlack=0.000000;DLAddCMY=0.000000;CorrectionProfile=;IsEdited=0;Rendering2=10
)"},
};

const i32 kTrivoPresetTableCount = std::size(kTrivoPresets);
